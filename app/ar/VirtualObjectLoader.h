#pragma once

#include "app/ar/VirtualObject.h"

#include <functional>

/// Loads objects and keeps the list of those that are there. Used on the main thread; models are read on workers.
class VirtualObjectLoader {
public:
    using ObjectPtr = std::shared_ptr<ScanVirtualObject>;
    /// Comes on the main thread. After a failure the object has been unloaded; the reason names the scan.
    using Loaded = std::function<void(const ObjectPtr&, const Result<void>&)>;

    /// All whose load was begun and that weren't unloaded since, in that order.
    const std::vector<ObjectPtr>& loadedObjects() const { return loadedObjects_; }
    bool isLoading() const { return loading_ != nullptr; }

    /// One at a time. `onLoaded` is never called for an object that is unloaded meanwhile; that ends the loading at once.
    void beginLoading(const ObjectPtr& object, Loaded onLoaded);
    void unloadAll();                   ///< the last one first
    void unloadObject(int index);       ///< without effect for other numbers; the anchor stays the session's

private:
    void finish(const ObjectPtr& object, const Result<std::shared_ptr<const VirtualObject::Model>>& model, const Loaded& onLoaded);

    std::vector<ObjectPtr> loadedObjects_;
    ObjectPtr loading_;
    std::shared_ptr<bool> alive_ = std::make_shared<bool>();
};
