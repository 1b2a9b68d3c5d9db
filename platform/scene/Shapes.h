#pragma once

#include "core/geometry/SimpleMesh.h"
#include "platform/scene/Renderer.h"

#include <Eigen/Core>
#include <filesystem>

namespace view3d {

// The screens' usual colours.
inline constexpr Color systemBlue{0, 0.478f, 1}, systemRed{1, 0.231f, 0.188f}, systemGreen{0.204f, 0.78f, 0.349f},
    systemOrange{1, 0.584f, 0}, systemTeal{0.188f, 0.69f, 0.78f}, systemYellow{1, 0.8f, 0}, secondaryLabel{0.42f, 0.44f, 0.48f};

// Solids around the origin, in metres. Those with an axis have it along y.
GeometryPtr boxGeometry(const Eigen::Vector3f& size);
GeometryPtr sphereGeometry(float radius, int segments = 32);
GeometryPtr planeGeometry(float width, float height);             ///< in x and y, facing +z, with texture coordinates
GeometryPtr capsuleGeometry(float capRadius, float height, int segments = 16);   ///< the height includes the caps
GeometryPtr coneGeometry(float topRadius, float bottomRadius, float height, int segments = 32);   ///< a cylinder too
GeometryPtr torusGeometry(float ringRadius, float pipeRadius, int segments = 64);

/// A line through `points` as one tube with `sides` sides.
GeometryPtr tubeGeometry(const std::vector<Eigen::Vector3f>& points, float radius, int sides = 8);

/// A mesh with smooth normals, drawn from its own arrays, which live as long as the geometry. Texture coordinates count
/// when there is one pair per vertex, `colors` (packColor) when there is one.
GeometryPtr getSCNGeometry_nocopy(std::shared_ptr<const SimpleObjMesh> mesh, std::vector<uint32_t> colors = {});
/// The same with a copy of the mesh, or with one that is given away.
GeometryPtr meshGeometry(SimpleObjMesh mesh, std::vector<uint32_t> colors = {});

/// The mesh of the screens, with its texture as material: unlit, since it was lit when it was captured.
struct MeshModel {
    GeometryPtr geometry;
    Material material;
};
/// The geometry shares the mesh's arrays. An image that can't be read leaves the mesh without texture and a line in the log. `earlier` is what this made of the
/// same scan's mesh before an edit: its texture stays, which takes longest.
MeshModel toScnGeometry(const std::shared_ptr<const SimpleMesh>& mesh, const MeshModel* earlier = nullptr);

/// Reads a JPEG or PNG file as texture. One wider or higher than `most` pixels is read at half, quarter or eighth size.
Result<TexturePtr> readTexture(const std::filesystem::path& path, int most = 1 << 30);

/// A floor below `box`, drawn as a soft grid with the shadow that `casters` throw on it. A cloud's lowest points may lie under it.
DrawItem ground(const Box& box, const std::vector<const DrawItem*>& casters, const Color& color);

}
