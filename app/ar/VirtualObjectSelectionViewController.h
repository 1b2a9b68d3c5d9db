#pragma once

#include "app/ar/VirtualObject.h"

#include <QObject>
#include <QQmlEngine>
#include <QVariant>

#include <functional>
#include <vector>

/// The row of scans that "+" opens. Made anew for each opening.
class VirtualObjectSelectionViewController : public QObject {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QVariantList tiles READ tiles CONSTANT)   ///< {title, thumbnail}
public:
    using ObjectPtr = std::shared_ptr<ScanVirtualObject>;

    /// `objectPicked` gets a new object of its own each time, so that a scan can be placed as often as one likes.
    VirtualObjectSelectionViewController(std::vector<ObjectPtr> virtualObjects, std::function<void(const ObjectPtr&)> objectPicked);

    /// The same scan again, not loaded and nowhere yet.
    static ObjectPtr freshCopy(const ScanVirtualObject& offered);
    QVariantList tiles() const;
    Q_INVOKABLE void pick(int row);

private:
    const std::vector<ObjectPtr> virtualObjects_;
    const std::function<void(const ObjectPtr&)> objectPicked_;
};
