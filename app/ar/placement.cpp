#include "app/ar/VirtualObjectsViewController.h"
#include "app/shell/Shell.h"

#include <Eigen/Geometry>

// How a picked scan becomes an object that stands in the room.

using ar::RaycastAlignment;
using ar::RaycastTarget;
using MessageType = StatusViewController::MessageType;
using Eigen::Vector3f;

const QString VirtualObjectsViewController::cannotPlaceText = "CANNOT PLACE OBJECT\nTry moving left or right.";

// --- choosing ---

void VirtualObjectsViewController::toggleVirtualObjects() {
    if (loading_) return;
    status_.dropQueuedMessage(MessageType::contentPlacement);
    objectsViewController_ = std::make_unique<VirtualObjectSelectionViewController>(availableObjects_, [this](const ObjectPtr& object) { objectPicked(object); });
    Q_EMIT changed();
}

void VirtualObjectsViewController::closeSelection() {
    if (!objectsViewController_) return;
    objectsViewController_.release()->deleteLater();   // it may be the one that asks
    Q_EMIT changed();
}

void VirtualObjectsViewController::objectPicked(const ObjectPtr& object) {
    closeSelection();
    if (loading_ || !session_) return;
    status_.dropQueuedMessage(MessageType::contentPlacement);   // a scan that places itself needs no "+"
    // What counts is where the user looks now, not what the camera sees once the model is loaded.
    const auto query = sceneView.raycastQuery(sceneView.centre(), RaycastTarget::EstimatedPlane, RaycastAlignment::Horizontal);
    const auto results = query && !focusSquare->state().isInitializing() ? session_->raycast(*query) : std::vector<ar::RaycastResult>();
    if (results.empty()) return cannotPlace(object);
    object->mostRecentInitialPlacementResult = results.front();
    object->raycastQuery = query;
    showLoading(true);
    virtualObjectLoader.beginLoading(object, [this](const ObjectPtr& loaded, const Result<void>& result) { objectLoaded(loaded, result); });
}

void VirtualObjectsViewController::showLoading(bool loading) {
    loading_ = loading;
    Q_EMIT changed();
}

void VirtualObjectsViewController::objectLoaded(const ObjectPtr& object, const Result<void>& loaded) {
    showLoading(false);
    if (loaded) return placeLoadedObject(object);
    virtualObjectInteraction.release(*object);
    Shell::get().alert("Alert", QString::fromStdString(loaded.reason()));
}

// --- placing ---

void VirtualObjectsViewController::placeLoadedObject(const ObjectPtr& object) {
    object->raycast = startTrackedPlacement(object, *object->raycastQuery, *object->mostRecentInitialPlacementResult);
    if (!object->raycast) return cannotPlace(object);
    virtualObjectInteraction.selectedObject = object;
    object->setHidden(false);
    object->didLoad();
}

void VirtualObjectsViewController::cannotPlace(const ObjectPtr& object) {
    status_.displayText(cannotPlaceText);
    objectUnpicked(object);
    placesNext_ = alone_;
}

std::shared_ptr<ar::TrackedRaycast> VirtualObjectsViewController::startTrackedPlacement(const ObjectPtr& object, const ar::RaycastQuery& query,
                                                                                        const ar::RaycastResult& initial) {
    // It stands there at once: the surface may be out of sight by the next frame, and after a replay's end none comes.
    applyRaycastResult({initial}, *object);
    return session_->trackedRaycast(query, [this, object = std::weak_ptr(object)](const std::vector<ar::RaycastResult>& results) {
        if (const ObjectPtr placed = object.lock()) applyRaycastResult(results, *placed);
    });
}

void VirtualObjectsViewController::endRaycast(VirtualObject& object) {
    if (object.raycast) std::exchange(object.raycast, nullptr)->stop();
}

void VirtualObjectsViewController::applyRaycastResult(const std::vector<ar::RaycastResult>& results, ScanVirtualObject& object) {
    if (results.empty()) return;
    place(object, results.front());
    if (!object.parent()) {
        sceneView.scene->root->addChild(object.shared_from_this());
        object.shouldUpdateAnchor = true;
    }
    if (std::exchange(object.shouldUpdateAnchor, false)) sceneView.reanchorObject(object);
}

void VirtualObjectsViewController::moveObjectByRaycast(ScanVirtualObject& object, const ar::RaycastQuery& query) {
    if (const auto results = session_->raycast(query); !results.empty()) place(object, results.front());
}

/// An object that stands somewhere already keeps facing the same way, from wherever it is moved.
void VirtualObjectsViewController::place(ScanVirtualObject& object, const ar::RaycastResult& result) {
    Eigen::Matrix4f place = result.worldTransform;
    if (object.parent()) {
        const Vector3f up = place.col(1).head<3>(), ahead = object.worldTransform().col(2).head<3>();
        if (const Vector3f side = up.cross(ahead); side.norm() > 0.1f * ahead.norm()) {
            place.col(0).head<3>() = side.normalized();
            place.col(2).head<3>() = side.normalized().cross(up);
        }
    }
    object.setWorldTransform(place);
}

void VirtualObjectsViewController::anchorUpdated(const ar::Anchor& anchor) {
    for (const ObjectPtr& object : virtualObjectLoader.loadedObjects()) {
        if (!object->anchor || object->anchor->id != anchor.id) continue;
        object->setWorldPosition(anchor.transform.col(3).head<3>());
        object->anchor = anchor;
        return;
    }
}

// --- taking back ---

void VirtualObjectsViewController::objectUnpicked(const ObjectPtr& object) {
    const auto& objects = virtualObjectLoader.loadedObjects();
    const auto found = std::find(objects.begin(), objects.end(), object);
    if (found == objects.end()) return;
    virtualObjectLoader.unloadObject(int(found - objects.begin()));
    virtualObjectInteraction.release(*object);
    if (object->anchor && session_) session_->remove(*object->anchor);
}

void VirtualObjectsViewController::removeObject() {
    if (const ObjectPtr object = virtualObjectInteraction.selectedObject) objectUnpicked(object);
}

void VirtualObjectsViewController::unloadObjects() {
    for (const ObjectPtr& object : virtualObjectLoader.loadedObjects()) virtualObjectInteraction.release(*object);
    virtualObjectLoader.unloadAll();
    showLoading(false);
}
