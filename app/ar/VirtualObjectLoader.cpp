/*
 * Reads the models of scans on workers and keeps the list of objects. beginLoading enters the
 * object at once; finish gives it the model, or takes it out again after a failure, and then calls
 * onLoaded. loading_ ties the two together: unloadObject clears it, and a late finish then does
 * nothing.
 */
#include "app/ar/VirtualObjectLoader.h"

#include "platform/queues/BackgroundQueue.h"
#include "platform/queues/MainQueue.h"

#include <algorithm>

void VirtualObjectLoader::beginLoading(const ObjectPtr& object, Loaded onLoaded) {
    loading_ = object;
    loadedObjects_.push_back(object);
    // Posted even with a model at hand, so that onLoaded never comes before beginLoading returns.
    for (const ObjectPtr& other : loadedObjects_)   // the same scan again
        if (other->referenceURL == object->referenceURL && other->model())
            return MainQueue::shared().post(std::weak_ptr(alive_), [=, this, model = other->model()] { finish(object, model, onLoaded); });
    runInBackground(Priority::UserInitiated, [=, this, alive = std::weak_ptr(alive_)] {
        // The capture reads the model on the worker; only finish waits for the main thread.
        MainQueue::shared().post(alive, [=, this, model = object->read()] { finish(object, model, onLoaded); });
    });
}

void VirtualObjectLoader::finish(const ObjectPtr& object, const Result<std::shared_ptr<const VirtualObject::Model>>& model, const Loaded& onLoaded) {
    if (loading_ != object) return;   // unloaded meanwhile
    loading_ = nullptr;
    if (model) object->load(*model);
    else unloadObject(int(std::find(loadedObjects_.begin(), loadedObjects_.end(), object) - loadedObjects_.begin()));
    onLoaded(object, model ? Result<void>() : Result<void>(model.failure()));
}

void VirtualObjectLoader::unloadAll() {
    while (!loadedObjects_.empty()) unloadObject(int(loadedObjects_.size()) - 1);
}

void VirtualObjectLoader::unloadObject(int index) {
    if (index < 0 || index >= int(loadedObjects_.size())) return;
    // A copy, since the erase below may drop the list's last reference.
    const ObjectPtr object = loadedObjects_[size_t(index)];
    if (loading_ == object) loading_ = nullptr;
    if (object->raycast) object->raycast->stop();
    object->raycast = nullptr;
    object->removeFromParent();
    object->unload();
    loadedObjects_.erase(loadedObjects_.begin() + index);
}
