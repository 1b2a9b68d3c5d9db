#pragma once

#include "core/base/Pixels.h"
#include "core/geometry/Camera2.h"
#include "core/geometry/SimpleObjMesh.h"

#include <filesystem>

/// A room of 4 × 2.5 × 4 m with a block on its floor, both painted with a colour that is known everywhere.
namespace painted_room {

/// Red, green and blue of a surface point, 0 to 255.
Eigen::Vector3f colourAt(const Eigen::Vector3f& point);

/// Its surface in triangles with edges of about `step` metres.
SimpleObjMesh mesh(float step);

/// A camera at head height, `turn` (0 to 1) of the way around the block and looking across it.
Camera2 cameraAt(float turn, int width, int height);

/// What the camera sees, all colours times `exposure`. With `pole`, a black pole of 3 cm hangs before a wall, which `mesh` lacks.
Pixels8 photograph(const Camera2& camera, float exposure = 1, bool pole = false);
/// The depth that a sensor measures beside such a photograph, in millimetres.
Pixels16 depth(const Camera2& camera, int width, int height, bool pole);

/// Writes a frame's record and photograph as a scan stores them, and "depth_00000.png" when there is depth.
void saveFrame(const std::filesystem::path& folder, int index, const Camera2& camera, const Pixels8& image, const Pixels16& depth = {});

/// Writes the mesh as "export.obj".
void saveMesh(const std::filesystem::path& folder, const SimpleObjMesh& mesh);

}
