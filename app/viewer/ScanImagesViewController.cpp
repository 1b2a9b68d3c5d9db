#include "app/viewer/ScanImagesViewController.h"

#include <QUrl>

ScanImagesViewController::ScanImagesViewController(const std::shared_ptr<Scan>& scan) {
    for (const auto& file : scan->frameImageURLs()) images << QUrl::fromLocalFile(QString::fromStdString(file.string())).toString();
}
