#pragma once

#include "app/shell/Screen.h"
#include "app/storage/Scan.h"

#include <QStringList>

/// The photos of a scan, one at a time.
class ScanImagesViewController : public Screen {
    Q_OBJECT
    QML_ELEMENT
    QML_UNCREATABLE("")
    Q_PROPERTY(QStringList images MEMBER images CONSTANT)
public:
    explicit ScanImagesViewController(const std::shared_ptr<Scan>& scan);
    QString view() const override { return "ScanImagesView"; }
    QStringList images;  ///< addresses, in the order of capture
};
