#include "platform/scene/PointCloudGeometry.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"

using namespace view3d;

GeometryPtr view3d::cloudGeometry(const SimpleCloud& cloud) {
    GeometryData data;
    data.primitive = Primitive::Points;
    data.positions.resize(cloud.numPoints() * 3);
    if (cloud.hasNormals()) data.normals.resize(cloud.numPoints());
    if (cloud.hasColors()) data.colors.resize(cloud.numPoints());
    parallelFor(cloud.numPoints(), [&](size_t i) {
        Eigen::Vector3f::Map(&data.positions[i * 3]) = cloud.point(i).cast<float>();
        if (cloud.hasNormals()) data.normals[i] = packNormal(cloud.normal(i));
        if (cloud.hasColors()) data.colors[i] = packColor(cloud.color(i));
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
    SimpleCloud shown = cloud->thinned(1'500'000);   // more fill the memory, hardly the picture
    shown.needNormals();
    setGeometry(cloudGeometry(shown));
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
