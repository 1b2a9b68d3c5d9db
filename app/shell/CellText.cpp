#include "app/shell/CellText.h"

#include "app/storage/FolderListing.h"

#include <QDateTime>
#include <QLocale>
#include <QUrl>

namespace fs = std::filesystem;

QString relativeDate(std::chrono::system_clock::time_point date) {
    auto milliseconds = std::chrono::duration_cast<std::chrono::milliseconds>(date.time_since_epoch()).count();
    QDateTime time = QDateTime::fromMSecsSinceEpoch(milliseconds);
    int64_t days = time.date().daysTo(QDate::currentDate());
    QString day = days == 0 ? "Today" : days == 1 ? "Yesterday" : QLocale::c().toString(time.date(), "d MMM yyyy");
    return day + ", " + time.toString("HH:mm");
}

QString fileVersion(const fs::path& path) {
    auto date = fileDate(path, FileDateKey::modificationDate);
    return date ? QString::number(date->time_since_epoch().count()) : "0";
}

QString thumbnailAddress(const fs::path& image) {
    QString address = "image://scan/" + QString::fromLatin1(QUrl::toPercentEncoding(QString::fromStdString(image.string())));
    return image.empty() ? address : address + "?" + fileVersion(image);
}
