#include "app/shell/CellText.h"

#include "app/shell/Text.h"
#include "app/storage/FolderListing.h"
#include "app/storage/Project.h"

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

QString projectsThatMiss(const std::vector<std::filesystem::path>& scans, const std::filesystem::path& except) {
    QStringList titles;
    for (const auto& project : Project::showing(scans))
        if (project->url != except) titles << "“" + text(project->projectInfo.title.value_or("Untitled Project")) + "”";
    if (titles.isEmpty()) return "";
    return (titles.size() == 1 ? "Also gone from the project " : "Also gone from the projects ") + titles.join(", ") + ".\n";
}
