/*
 * Shows scans as tiles and passes on a new object for the one picked. The list is const, so a row
 * means the same scan in pick as in tiles.
 */
#include "app/ar/VirtualObjectSelectionViewController.h"

#include "app/shell/CellText.h"

VirtualObjectSelectionViewController::ObjectPtr VirtualObjectSelectionViewController::freshCopy(const ScanVirtualObject& offered) {
    return std::make_shared<ScanVirtualObject>(offered.scan);
}

VirtualObjectSelectionViewController::VirtualObjectSelectionViewController(std::vector<ObjectPtr> virtualObjects, std::function<void(const ObjectPtr&)> objectPicked)
    : virtualObjects_(std::move(virtualObjects)), objectPicked_(std::move(objectPicked)) {}

QVariantList VirtualObjectSelectionViewController::tiles() const {
    QVariantList tiles;
    for (const ObjectPtr& object : virtualObjects_) {
        const Scan& scan = *object->scan;
        // A scan without a thumbnail passes on an empty path.
        tiles << QVariantMap{{"title", QString::fromStdString(scan.shownName())}, {"thumbnail", thumbnailAddress(scan.thumbnailURL().value_or(std::filesystem::path()))}};
    }
    return tiles;
}

void VirtualObjectSelectionViewController::pick(int row) {
    // A row outside the list, such as -1, is ignored.
    if (row >= 0 && row < int(virtualObjects_.size())) objectPicked_(freshCopy(*virtualObjects_[size_t(row)]));
}
