#pragma once

#include "app/storage/Scan.h"
#include "core/geometry/SimpleMesh.h"

#include <functional>
#include <memory>

// What was captured, beside an edited model
// -----------------------------------------
/// The user's box around the scan's best model: carried along with an edited textured one. Null without a box.
std::shared_ptr<OrientedBoundingBox> boxAroundModel(const Scan& scan);
/// A camera's pose carried along; it still only turns and moves.
Eigen::Matrix4f poseBesideModel(const Eigen::Matrix4f& editedFromCaptured, const Eigen::Matrix4f& worldFromCamera);

/// The textured model of a scan while it is edited. Each edit makes another one, so a copy kept is a way back.
struct EditedModel {
    std::shared_ptr<const SimpleMesh> mesh;
    Eigen::Matrix4f editedFromCaptured = Eigen::Matrix4f::Identity();   ///< as `ScanInfo::editTransform`
    std::string version;                                                ///< of the file that it was read from or saved to

    /// Reads "textured_output.obj"; without its picture, which only screens need.
    static Result<EditedModel> open(const Scan& scan);

    EditedModel cropped(const std::function<void(SimpleMesh&)>& crop) const;
    EditedModel moved(const Eigen::Matrix4f& transform) const;
    EditedModel standingOnGround() const;
    EditedModel centredXZ() const;

    /// The box around the model in which it is cropped at first: the user's, else the least one, with a little room.
    OrientedBoundingBox cropBox(const Scan& scan) const;

    /// Whether the scan's file is still the one that this model came from.
    bool isNewest(const Scan& scan) const;
    /// Puts the model in the place of the scan's, and tells its record. The scan is as it was after a failure.
    Result<void> save(Scan& scan);
};
