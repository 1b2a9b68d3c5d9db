#include "app/shell/CellText.h"

#include "app/storage/FolderListing.h"

#include <QUrl>

namespace fs = std::filesystem;

QString fileVersion(const fs::path& path) {
    auto date = fileDate(path, FileDateKey::modificationDate);
    return date ? QString::number(date->time_since_epoch().count()) : "0";
}

QString thumbnailAddress(const fs::path& image) {
    QString address = "image://scan/" + QString::fromLatin1(QUrl::toPercentEncoding(QString::fromStdString(image.string())));
    return image.empty() ? address : address + "?" + fileVersion(image);
}
