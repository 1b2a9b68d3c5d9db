#pragma once

#include "app/storage/Scan.h"
#include "platform/ar/Raycast.h"
#include "platform/scene/ModelFile.h"
#include "platform/scene/Scene.h"

#include <memory>
#include <optional>
#include <vector>

/// Something that stands in the room seen by the camera. Its node lies where it touches the surface, with y away from it.
/// Below comes a turntable for the user's own turns and sizes, and on that the model.
class VirtualObject : public view3d::Node {
public:
    /// A model as it is shown, and the point of it that stands on the surface.
    struct Model {
        view3d::ModelFile file;
        Eigen::Vector3f foot = Eigen::Vector3f::Zero();
        view3d::Material material() const;
    };

    std::optional<ar::Anchor> anchor;                                  ///< marks its place in the session
    std::optional<ar::RaycastQuery> raycastQuery;                      ///< from when it was picked
    std::shared_ptr<ar::TrackedRaycast> raycast;                       ///< what moves it now
    std::optional<ar::RaycastResult> mostRecentInitialPlacementResult; ///< the first of `raycastQuery`
    bool shouldUpdateAnchor = false;                                   ///< its place has changed since `anchor`

    void load(std::shared_ptr<const Model> model);
    void unload();
    const std::shared_ptr<const Model>& model() const { return model_; }   ///< null until it is loaded
    /// Where the user turns and resizes the model: about its foot. Null until it is loaded.
    view3d::NodePtr turntable() const { return children().empty() ? nullptr : children().front(); }
    float yawAngle() const;              ///< radians about the surface's normal, for loaded objects
    void setYawAngle(float radians);

    /// The object that a node is part of, or null.
    static VirtualObject* owningObject(view3d::Node* node);

private:
    std::shared_ptr<const Model> model_;
};

/// A scan that stands in the room.
class ScanVirtualObject : public VirtualObject {
public:
    float size = 1;                             ///< as the hands ask for it; what shows catches at the true size
    const std::shared_ptr<Scan> scan;
    const std::filesystem::path referenceURL;   ///< the file of its model

    explicit ScanVirtualObject(const std::shared_ptr<Scan>& scan) : scan(scan), referenceURL(scan->meshURL().value_or(scan->url / "export.obj")) {}

    /// One for each favourite, not loaded, the newest first.
    static std::vector<std::shared_ptr<ScanVirtualObject>> availableObjects();
    /// What the user calls the scan.
    std::string title() const;
    /// Appears with a little bounce.
    void didLoad();

    /// Reads the model, finds its foot (the middle of its box's bottom) and makes it ready to be drawn. For a worker.
    Result<std::shared_ptr<const Model>> read() const;
};
