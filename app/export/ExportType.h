#pragma once

#include <optional>
#include <string>

/// Where a scan can go: a file format or a service.
enum class ExportType {
    USDZ, USDC, GLTF, GLB, OBJ, STL, FOLDER, SKETCHFAB, P3DIN, DAE, FBX, ORVALISSERVICE, POINTCLOUDS,
    POINTCLOUD_XYZ, POINTCLOUD_XYZRGB, POINTCLOUD_XYZRGB_SPACES, POINTCLOUD_PCD, POINTCLOUD_PTS, POINTCLOUD_PLY,
    POINTCLOUD_LAS, POINTCLOUD_LAS_GEO, POINTCLOUD_E57
};

enum class Density { Low, Medium, High };
/// The distance of a cloud's points, in metres.
float voxelSize(Density density);

struct ExportOptions {
    bool textureEnabled = true;           ///< the textured model, where there is one
    bool zipFilesEnabled = false;         ///< one archive instead of the files
    std::optional<std::string> modelName = {};  ///< for scans without a title, instead of their folder's name
    /// Ends names with the time of day. Without it the name tells the format where several share an ending: "Chair_geo.las".
    bool appendDateToName = true;
    bool forceDefaultTitle = false;       ///< the default name even for scans with a title
    Density density = Density::Medium;    ///< of point clouds
};
