#pragma once

#include "core/geometry/SimpleObjMesh.h"
#include "platform/scene/Renderer.h"

#include <Eigen/Core>
#include <filesystem>

namespace view3d {

/// A mesh with smooth normals; texture coordinates are kept when there is one pair per vertex.
GeometryPtr meshGeometry(const SimpleObjMesh& mesh, std::vector<uint32_t> colors = {});

/// Reads a JPEG or PNG file as texture.
Result<TexturePtr> readTexture(const std::filesystem::path& path);

/// A floor below `box`, drawn as a soft grid with the shadow that `casters` throw on it.
DrawItem ground(const Box& box, const std::vector<const DrawItem*>& casters, const Color& color);

}
