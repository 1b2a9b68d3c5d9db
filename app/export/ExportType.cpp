#include "app/export/ExportType.h"

#include "app/storage/AppSettings.h"

namespace {
constexpr const char* names[] = {"usdz", "usdc", "gltf", "glb", "obj", "stl", "folder", "sketchfab", nullptr, "dae", "fbx", "Scan Server",
                                 "pointclouds", "xyz", "xyzrgb", "xyzrgb spaces", "pcd", "pts", "ply", "las", "las geo", "e57"};
}

std::string analyticsName(ExportType type) {
    return type == ExportType::P3DIN ? AppSettings::p3dinDisplayName.get() : names[int(type)];
}

std::optional<ExportType> exportType(std::string_view name) {
    for (int i = 0; i < int(std::size(names)); ++i)
        if (analyticsName(ExportType(i)) == name) return ExportType(i);
    return {};
}

float voxelSize(Density density) { return density == Density::Low ? 0.02f : density == Density::High ? 0.006f : 0.01f; }
