#pragma once

#include "app/library/LibraryScreen.h"
#include "app/storage/Scan.h"

/// The library of scans.
class ScansViewController : public LibraryScreen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
public:
    using ScanPtr = std::shared_ptr<Scan>;

    ScansViewController();
    void reloadScans() { reload(); }

    void mapTapped() override { showScansMap(); }
    void showScansMap();
    /// Favourites in the live picture.
    void arModeTapped() override;
    void toggleFavorite(const QString& id) override;
    void rename(const QString& id) override;
    void showActions(const QString& id, QPointF anchor) override;
    /// All data, or only a refined or textured mesh.
    void showDeleteOptions(const QString& id) override;
    void editNotes(const QString& id);
    void duplicate(const QString& id);

private:
    static const Kind kind;
    static Loaded load();
    static Entry entry(ItemPtr item);
    void open(const ItemPtr& item) override;
    LibraryScreen* otherPage() const override;
    ScanPtr scanAt(const QString& id) const { return std::static_pointer_cast<Scan>(find(id)); }
    void save(const ScanPtr& scan);
    void deleteModel(const ScanPtr& scan, Result<void> (Scan::*remove)());
};
