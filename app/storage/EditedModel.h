#pragma once

#include "app/storage/Scan.h"
#include "core/geometry/SimpleMesh.h"

#include <functional>
#include <map>
#include <memory>
#include <string>

// What was captured, beside an edited model
// -----------------------------------------
/// A camera's pose carried along; it still only turns and moves.
Eigen::Matrix4f poseBesideModel(const Eigen::Matrix4f& editedFromCaptured, const Eigen::Matrix4f& worldFromCamera);

/// The tolerances with which scans get their boxes (MinimumBox.h): a place when it is captured; a thing then, and what is
/// levelled; whatever has none in the viewer.
inline constexpr float placeBoxTolerance = 0.1f, thingBoxTolerance = 0.15f, viewerBoxTolerance = 0.2f;

/// The textured model of a scan while it is edited. Each edit makes another one, so a copy kept is a way back.
struct EditedModel {
    std::shared_ptr<const SimpleMesh> mesh;
    Eigen::Matrix4f editedFromCaptured = Eigen::Matrix4f::Identity();   ///< as `ScanInfo::editTransform`
    std::string version;                                                ///< of the file that it was read from or saved to
    // For when others have replaced it before it is saved: its picture and material by name, and where the scan lay.
    std::shared_ptr<const std::map<std::string, std::string>> picture{};
    Eigen::Matrix4f worldMap = Eigen::Matrix4f::Identity();             ///< as `ScanInfo::transformToWorldMap`
    bool cut = false;                                                   ///< since it was read or saved, something was cut off
    bool wasCut = false;                                                ///< before that

    /// Reads "textured_output.obj" and the record as they are now; its picture isn't decoded, which only screens need.
    static Result<EditedModel> open(const Scan& scan);
    /// Any mesh file, only to measure it. Nothing when it can't be read or has no faces.
    static std::optional<EditedModel> shapeIn(const std::filesystem::path& file);

    EditedModel cropped(const std::function<void(SimpleMesh&)>& crop) const;
    EditedModel moved(const Eigen::Matrix4f& transform) const;
    EditedModel standingOnGround() const;
    EditedModel centredXZ() const;

    /// The box around the model, in the captured coordinates: the record's while the model fills it, else the least one.
    std::shared_ptr<OrientedBoundingBox> boxAround(const ScanInfo& record) const;
    /// For a model that takes the place of `earlier`: `box` while it fits this one as well as that, else the least one. So a box that
    /// was adjusted by hand stays, with its room around the model or about a part of it. Without an earlier model it must fit closely.
    std::shared_ptr<OrientedBoundingBox> boxAfter(const std::optional<EditedModel>& earlier, std::shared_ptr<OrientedBoundingBox> box) const;
    /// The least upright box around the model, in the captured coordinates.
    std::shared_ptr<OrientedBoundingBox> leastBox() const;
    /// The box in which the model is cropped at first, with a little room.
    OrientedBoundingBox cropBox(const Scan& scan) const;

    /// Whether the scan's file is still the one that this model came from.
    bool isNewest(const Scan& scan) const;
    /// Puts the model in the place of the scan's, and tells its record. The scan is as it was after a failure. One that was
    /// moved so far, or made so large or small, that its numbers can't hold its shape isn't saved.
    Result<void> save(Scan& scan);
};
