#pragma once

#include "core/geometry/OrientedBoundingBox.h"

#include <nlohmann/json_fwd.hpp>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

/// How a scan was captured. The numbers are stored in scans.
enum class ScanMode { Unknown, LowRes, HighRes, PointCloud, BasicFusion, TrueDepth };

/// The record of a scan, "info.json". A new one has the values of a scan just created.
struct ScanInfo {
    enum class EditStatus { Unknown, NotEdited, Edited };
    enum class ModifiedStatus { Unknown, NotModified, Modified };

    int64_t numVertices = 0, numFaces = 0;            ///< of the current model
    int64_t numImages = 0;                            ///< frames kept at capture
    int64_t numVertices_orig = -1, numFaces_orig = -1;  ///< of the mesh as captured; -1: not recorded
    std::optional<std::string> title;
    int64_t projectVersion = 1;                       ///< of the record's layout
    int64_t isFavorite = 0;                           ///< 1: yes
    std::shared_ptr<OrientedBoundingBox> userOBB;     ///< may be null; copies of a record share the box
    std::optional<std::string> uuid;                  ///< on the scan server
    std::optional<std::string> meta_code, meta_notes;
    Eigen::Matrix4f transformToWorldMap = Eigen::Matrix4f::Identity();  ///< model from the AR session of the saved map
    std::optional<Eigen::Matrix4f> userTransform;     ///< scene of the project from model
    /// Edited model from captured: how "textured_output.obj" was moved, turned and scaled since it was textured; absent: not
    /// at all. Everything else of a scan (meshes, cloud, poses, `userOBB`) stays in the captured coordinates: multiply by
    /// this to show it with the textured model, and by the inverse to bring that model to its true place and size.
    std::optional<Eigen::Matrix4f> editTransform;
    /// Around what a crop left of the textured model, and of the refined mesh; in captured coordinates too. A texture that was made of
    /// another mesh than the scan's may have its own box as well. Crop.h tells which box counts.
    std::shared_ptr<OrientedBoundingBox> editBox, refinedBox;
    ScanMode captureMode = ScanMode::Unknown;
    float captureResolution = -1;                     ///< voxel size in metres; -1: not recorded
    EditStatus editStatusTexturedModel = EditStatus::NotEdited;
    bool editCutNothing = false;                      ///< the edit only moved the model; earlier versions didn't tell
    ModifiedStatus modifiedStatusRefinedModel = ModifiedStatus::NotModified;
    bool refinedSinceTextured = false;                ///< the texture fits an earlier mesh and isn't shown
    std::optional<double> gpsLongitude, gpsLatitude;  ///< degrees
    std::optional<double> gpsAltitude;                ///< metres
    std::string appVersionString, appBuildString;     ///< of the program that made the record

    ScanInfo();

    /// `editTransform`, or the identity.
    Eigen::Matrix4f editedFromCaptured() const { return editTransform.value_or(Eigen::Matrix4f::Identity()); }
};

/// Each key counts on its own: what is missing, of another type or out of range reads as not recorded.
ScanInfo scanInfoFromJson(const nlohmann::json& document);
/// Absent fields are left out.
nlohmann::json toJson(const ScanInfo& info);
