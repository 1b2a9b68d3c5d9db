#include "platform/scene/PointCloudGeometry.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"

using namespace view3d;

GeometryPtr view3d::cloudGeometry(const SimpleCloud& cloud, size_t most) {
    GeometryData data;
    data.primitive = Primitive::Points;
    const size_t step = std::max<size_t>(1, most == SIZE_MAX ? 1 : (cloud.numPoints() + most - 1) / most), count = (cloud.numPoints() + step - 1) / step;
    data.positions.resize(count * 3);
    if (cloud.hasNormals()) data.normals.resize(count);
    if (cloud.hasColors()) data.colors.resize(count);
    parallelFor(count, [&](size_t i) {
        const size_t from = i * step;
        for (int k = 0; k < 3; ++k) data.positions[i * 3 + k] = float(cloud.points()[from][k]);
        if (cloud.hasNormals()) data.normals[i] = packNormal(cloud.normals()[from].cast<float>());
        if (cloud.hasColors()) data.colors[i] = packColor(float(cloud.colors()[from].x()), float(cloud.colors()[from].y()), float(cloud.colors()[from].z()));
    }, 1 << 14);
    return std::make_shared<const Geometry>(std::move(data));
}

PointCloudGeometry LoadPointCloudGeometry(const std::filesystem::path& path, bool estimateNormals, bool voxelDownsample) {
    SimpleCloud cloud;
    if (auto loaded = cloud.loadCloud(path, estimateNormals, voxelDownsample); !loaded) logLine("[scene] " + loaded.reason());
    return {cloudGeometry(cloud), cloud.hasNormals(), cloud.hasColors(), cloud.cloudCentroid()};
}

SCNPointCloud::SCNPointCloud(const std::filesystem::path& path) : SCNTouchableDelegateNode("model") {
    const PointCloudGeometry loaded = LoadPointCloudGeometry(path, true, false);
    cloudCentroid = loaded.centroid, hasNormals = loaded.hasNormals, hasColors = loaded.hasColors;
    setGeometry(loaded.geometry);
    changeMaterial([](Material& m) { m.lit = false; });
}

SCNSimpleCloud::SCNSimpleCloud(const std::filesystem::path& path, bool estimateNormals, bool voxelDownsample)
    : cloud(std::make_shared<SimpleCloud>()) {
    if (auto loaded = cloud->loadCloud(path, estimateNormals, voxelDownsample); !loaded) logLine("[scene] " + loaded.reason());
    setUserInteractionEnabled(false);
    setGeometry(cloudGeometry(*cloud, 1'500'000));   // more fill the memory, hardly the picture
    changeMaterial([](Material& m) { m.lit = false; });
}

void SCNSimpleCloud::applyVisualMode() {
    changeMaterial([&](Material& m) {
        m.shader = vizMode == VisualMode::rgb ? Shader::Surface : vizMode == VisualMode::normals ? Shader::Normals : Shader::CloudTint;
        m.color = m.shader == Shader::CloudTint ? tint_ : Color{};
        m.blend = vizMode == VisualMode::shinyGlow ? Blend::Add : vizMode == VisualMode::darkGlow ? Blend::Subtract : Blend::Alpha;
        m.writesDepth = m.blend == Blend::Alpha;   // else points hide those whose light should add up
    });
}

void SCNSimpleCloud::setColorOverride(const Color& tint) {
    tint_ = tint;
    if (material().shader == Shader::CloudTint) changeMaterial([&](Material& m) { m.color = tint; });
}
