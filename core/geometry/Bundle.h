#pragma once

#include <Eigen/Core>
#include <memory>
#include <string>
#include <vector>

namespace zol {

struct TriangleMesh;

/// The camera of one view.
struct CameraInfo {
    float focal_length = 0;                                    ///< in units of the longer image side; 0: not placed
    Eigen::Vector2f principal_point{0.5f, 0.5f};               ///< fractions of width and height
    float pixel_aspect = 1;
    Eigen::Vector2f radial_distortion{0, 0};
    Eigen::Vector3f translation{0, 0, 0};                      ///< camera from world
    Eigen::Matrix3f rotation = Eigen::Matrix3f::Identity();

    bool is_placed() const { return focal_length != 0 && !rotation.isZero() && rotation.allFinite() && translation.allFinite(); }
};

/// What a reconstruction found: a camera for each view, and points.
struct Bundle {
    struct Feature2D { int view_id, feature_id; Eigen::Vector2f pos; };
    struct Feature3D { Eigen::Vector3f pos, color; std::vector<Feature2D> refs; };   ///< colour 0 to 1

    std::vector<CameraInfo> cameras;
    std::vector<Feature3D> features;

    /// The points with their colours, without faces (core/scene/TriangleMesh.cpp).
    TriangleMesh get_features_as_mesh() const;
};

}

namespace bundle {

/// Writes the whole file or nothing. Throws util::FileException.
void save_zol_bundle(const zol::Bundle& bundle, const std::string& path);

/// Reads a bundle that begins with this library's own line (`format` 0) or with the Bundler program's (else).
/// Throws util::Exception with the reason.
std::shared_ptr<zol::Bundle> load_bundle(const std::string& path, int format = 0);

/// The cameras alone, whatever the first line says; the points are not read. Throws util::Exception.
std::vector<zol::CameraInfo> load_cameras(const std::string& path);

}
