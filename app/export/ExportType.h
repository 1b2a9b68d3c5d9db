#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

/// Where a scan can go: a file format or a service.
enum class ExportType {
    USDZ, USDC, GLTF, GLB, OBJ, STL, FOLDER, SKETCHFAB, P3DIN, DAE, FBX, ORVALISSERVICE, POINTCLOUDS,
    POINTCLOUD_XYZ, POINTCLOUD_XYZRGB, POINTCLOUD_XYZRGB_SPACES, POINTCLOUD_PCD, POINTCLOUD_PTS, POINTCLOUD_PLY,
    POINTCLOUD_LAS, POINTCLOUD_LAS_GEO, POINTCLOUD_E57
};

/// The type's text, for instance "las geo", by which events and rows tell types apart.
std::string analyticsName(ExportType type);
std::optional<ExportType> exportType(std::string_view name);

enum class Density { Low, Medium, High };
/// The distance of a cloud's points, in metres.
float voxelSize(Density density);

struct ExportOptions {
    bool textureEnabled = true;           ///< the textured model, where there is one
    bool zipFilesEnabled = false;         ///< one archive instead of the files
    std::optional<std::string> modelName = {};  ///< for scans without a title, instead of the format's own default
    bool appendDateToName = true;         ///< ends names with the time of day
    bool forceDefaultTitle = false;       ///< the default name even for scans with a title
    bool useTempDir = true;               ///< write into the temporary folder, else into the scan's
    std::filesystem::path folder = {};    ///< where to write instead of either
    Density density = Density::Medium;    ///< of point clouds
};
