#include "app/viewer/ScanImagesViewController.h"

#include "app/shell/CellText.h"

ScanImagesViewController::ScanImagesViewController(const std::shared_ptr<Scan>& scan) {
    for (const auto& file : scan->frameImageURLs()) images << thumbnailAddress(file) + "&whole";
}
