#include "app/library/ScansViewController.h"

#include "app/library/Interrupted.h"
#include "app/library/ScanRecord.h"
#include "app/share/ExportViewController.h"
#include "app/shell/Background.h"
#include "app/shell/Events.h"
#include "app/shell/SettingsViewController.h"
#include "app/storage/AppSettings.h"
#include "app/storage/JournalState.h"
#include "app/storage/UnitsUtils.h"
#include "app/viewer/MeshViewController.h"
#include "core/base/Parallel.h"

#include <QDateTime>
#include <QLocale>
#include <QUrl>

namespace fs = std::filesystem;

namespace {
QString text(const std::string& utf8) { return QString::fromStdString(utf8); }

/// "Today, 14:32", "Yesterday, 17:45", "12 Dec 2026, 09:20"
QString relativeDate(Date date) {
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

QString measurements(const Scan& scan) {
    if (!scan.scanInfo || !scan.scanInfo->userOBB) return "No Measurements";
    const auto& points = scan.scanInfo->userOBB->points;
    auto length = [&](int corner) { return text(UnitsUtils::formatLength((points[size_t(corner)] - points[0]).norm())); };
    return "L:" + length(3) + " | W:" + length(1) + " | H:" + length(4);
}
}

ScansViewController::Entry ScansViewController::entry(ScanPtr scan) {
    ScanCell cell;
    const auto& info = scan->scanInfo;
    cell.id = text(scan->url.string());
    cell.version = fileVersion(scan->url);
    cell.date = cell.title = relativeDate(scan->creationDate);
    if (info && info->title) {
        cell.title = text(*info->title);
        if (!AppUI::isPhone()) cell.path = "path: " + text(scan->url.filename().string());
    }
    if (info && info->meta_code && AppSettings::showScanCodeInScansListView.get()) cell.title = text(*info->meta_code);

    if (AppSettings::showMeasurementsInScansListView.get()) cell.info = measurements(*scan);
    else if (info && info->numFaces >= 1)
        cell.info = text(UnitsUtils::formatCount(info->numVertices)) + " Verts   " + QString::number(info->numImages) + " Images";

    if (journalState(scan->url) != JournalState::None) cell.tags << "UNFINISHED";
    if (scan->hasTexturedModel()) cell.tags << "TEXTURED";
    if (std::error_code error; fs::exists(scan->url / "points.ply", error)) cell.tags << "POINT CLOUD";
    if (info && info->captureMode == ScanMode::TrueDepth) cell.tags << "TRUEDEPTH";
    if (scan->location()) cell.tags << "GPS";
    cell.favorite = info && info->isFavorite == 1;

    fs::path image = scan->thumbnailURL().value_or(fs::path());
    cell.thumbnail = "image://scan/" + QString::fromLatin1(QUrl::toPercentEncoding(text(image.string())));
    if (!image.empty()) cell.thumbnail += "?" + fileVersion(image);
    return {std::move(scan), cell};
}

void ScansViewController::reloadScans() {
    loading_ = true;
    Q_EMIT changed();
    work("", [] {
        auto scans = Scan::loadAllScans();
        std::vector<Entry> entries(scans.size());
        parallelFor(scans.size(), [&](size_t i) { entries[i] = entry(scans[i]); });
        return entries;
    }, [this, load = ++loads_](std::vector<Entry> entries) {
        if (load != loads_) return;
        std::erase_if(entries, [this](const Entry& entry) { return deleting_.contains(entry.cell.id); });
        entries_ = std::move(entries);
        loading_ = false;
        refresh();
    });
}

void ScansViewController::refresh() {
    QList<ScanCell> shown;
    QSet<QString> present;
    QString wanted = search_.toLower();
    for (const Entry& entry : entries_) {
        const auto& info = entry.scan->scanInfo;
        if (!wanted.isEmpty() && !(info && info->title && text(*info->title).toLower().contains(wanted))) continue;
        present << entry.cell.id;
        ScanCell cell = entry.cell;
        cell.selected = selected_.contains(cell.id);
        cell.size = sizes_.value(cell.id + cell.version);
        shown << cell;
    }
    selected_.intersect(present);   // only what is on screen may be deleted
    rows_.assign(shown);
    Q_EMIT changed();
}

void ScansViewController::refresh(const ScanPtr& scan) {
    for (Entry& known : entries_) if (known.scan == scan) known = entry(scan);
    refresh();
}

ScansViewController::ScanPtr ScansViewController::find(const QString& id) const {
    for (const Entry& entry : entries_) if (entry.cell.id == id) return entry.scan;
    return nullptr;
}

void ScansViewController::setSearch(const QString& search) {
    if (search == search_) return;
    search_ = search;
    refresh();
}

QString ScansViewController::summary() const {
    if (selecting_) return QString::number(selected_.size()) + " selected";
    auto count = rows_.all().size();
    if (loading_ && !count) return "";
    return count == 1 ? "1 scan" : QString::number(count) + " scans";
}

QString ScansViewController::noDataText() const {
    if (!rows_.all().isEmpty() || loading_) return "";
    if (search_.isEmpty() && !preparing_.isEmpty()) return preparing_;
    return search_.isEmpty() ? "No Scans.\nCapture a scan to view in list." : "No Scans found in search.";
}

void ScansViewController::toggleSelectMode() {
    selecting_ = !selecting_;
    selected_.clear();
    refresh();
}

bool ScansViewController::back() {
    if (!search_.isEmpty()) setSearch("");
    else if (selecting_) toggleSelectMode();
    else return false;
    return true;
}

void ScansViewController::selectAll() {
    if (!selecting_) return;
    for (const ScanCell& cell : rows_.all()) selected_ << cell.id;
    refresh();
}

void ScansViewController::tap(const QString& id) {
    if (selecting_) {
        if (!selected_.remove(id)) selected_ << id;
        refresh();
    } else if (ScanPtr scan = find(id)) {
        whenFinished(scan, [](const ScanPtr& whole) { Shell::get().push(new MeshViewController(whole)); });
    }
}

void ScansViewController::showSize(const QString& id) {
    for (const Entry& entry : entries_) {
        if (entry.cell.id != id) continue;
        const QString key = id + entry.cell.version;
        if (sizes_.contains(key)) return;
        sizes_.insert(key, "");
        inBackground(this, [folder = entry.scan->url] { return allocatedSizeOfDirectory(folder); },
                     [this, id, key](const Result<uint64_t>& size) {
            sizes_[key] = QString::number(size ? double(*size) * 1e-6 : 0, 'f', 0) + " mb";
            for (ScanCell cell : rows_.all()) {
                if (cell.id != id) continue;
                cell.size = sizes_[key];
                rows_.update(cell);
                break;
            }
        });
        return;
    }
}

void ScansViewController::save(const ScanPtr& scan) {
    if (auto saved = scan->saveScanInfo(); !saved) Shell::get().alert("Alert", text(saved.reason()));
    refresh(scan);
}

void ScansViewController::toggleFavorite(const QString& id) {
    logEvent("favorite_scan");
    ScanPtr scan = find(id);
    if (!scan || !scan->scanInfo) return;
    scan->scanInfo->isFavorite = scan->scanInfo->isFavorite == 1 ? 0 : 1;
    save(scan);
}

void ScansViewController::rename(const QString& id) {
    if (ScanPtr scan = find(id))
        renameScan(scan, scan->scanInfo ? text(scan->scanInfo->title.value_or("")) : "", this, [this, scan] { refresh(scan); });
}

void ScansViewController::editNotes(const QString& id) {
    if (ScanPtr scan = find(id)) openScanNotes(scan);
}

void ScansViewController::duplicateScan(const QString& id) {
    ScanPtr scan = find(id);
    if (!scan) return;
    runWithHud("Duplicating", [scan](const Job&) { return scan->duplicate(); }, [this](const Result<fs::path>& copy) {
        if (!copy) Shell::get().alert("Alert", "Error duplicating scan\n" + text(copy.reason()));
        reloadScans();
    }, /*cancellable*/ false);
}

void ScansViewController::showScanActions(const QString& id, QPointF anchor) {
    ScanPtr scan = find(id);
    if (!scan || selecting_) return;
    bool favorite = scan->scanInfo && scan->scanInfo->isFavorite == 1;
    Shell::get().menu(anchor, {
        {.text = "Open", .run = [=, this] { tap(id); }, .icon = "cube"},
        {.text = favorite ? "Remove Favorite" : "Favorite", .run = [=, this] { toggleFavorite(id); }, .icon = "heart"},
        {.text = "Rename", .run = [=, this] { rename(id); }, .icon = "pencil-simple"},
        {.text = "Notes", .run = [=, this] { editNotes(id); }, .icon = "note-pencil"},
        {.text = "Share Model", .run = [=] { Shell::get().present(new ExportViewController(scan)); }, .icon = "export"},
        {.text = "Duplicate Model", .run = [=, this] { duplicateScan(id); }, .icon = "copy"},
        {.text = "Delete Model", .run = [=, this] { showDeleteOptions(id); }, .role = Action::Destructive, .icon = "trash"},
    });
}

void ScansViewController::showDeleteOptions(const QString& id) {
    ScanPtr scan = find(id);
    if (!scan) return;
    QList<Action> actions{{.text = "All Data", .run = [=, this] { deleteScans({id}); }, .role = Action::Destructive}};
    auto offer = [&](const char* title, Result<void> (Scan::*remove)()) {
        actions << Action{.text = title, .run = [=, this] { deleteModel(scan, remove); }, .role = Action::Destructive};
    };
    if (std::error_code error; fs::exists(scan->url / "export_refined.obj", error)) offer("Refined Mesh", &Scan::deleteRefinedMesh);
    if (scan->hasTexturedModel()) offer("Textured Mesh", &Scan::deleteTexturedMesh);
    actions << Action{.text = "Cancel", .role = Action::Cancel};
    Shell::get().alert("Delete Scan", "Choose what data to delete", actions);
}

void ScansViewController::confirmDeleteScan(const QString& id) {
    Shell::get().alert("Delete Scan", "All scan data will be removed.\nYou cannot undo this action.",
                       {{.text = "Cancel", .role = Action::Cancel},
                        {.text = "Delete", .run = [=, this] { deleteScans({id}); }, .role = Action::Destructive}});
}

void ScansViewController::confirmDeleteSelected(QPointF anchor) {
    if (!selecting_ || selected_.isEmpty()) return;
    QString title = "Delete " + QString::number(selected_.size()) + " Models";
    Shell::get().menu(anchor, {{.text = title, .run = [this, ids = selected_] { deleteScans(ids); }, .role = Action::Destructive, .icon = "trash"},
                               {.text = "Cancel", .role = Action::Cancel, .icon = "x"}}, "Select Action:");
}

void ScansViewController::deleteScans(const QSet<QString>& ids) {
    std::vector<ScanPtr> scans;
    for (const Entry& entry : entries_) if (ids.contains(entry.cell.id)) scans.push_back(entry.scan);
    std::erase_if(entries_, [&](const Entry& entry) { return ids.contains(entry.cell.id); });
    deleting_ += ids;  // a load under way still finds them
    refresh();
    work("", [scans] {
        std::string reason;
        for (const ScanPtr& scan : scans)
            if (auto removed = scan->remove(); !removed) reason = removed.reason();
        return reason;
    }, [this, ids](const std::string& reason) {
        deleting_ -= ids;
        if (reason.empty()) return;
        Shell::get().alert("Alert", text(reason));
        reloadScans();
    });
}

void ScansViewController::deleteModel(const ScanPtr& scan, Result<void> (Scan::*remove)()) {
    work("", [copy = std::make_shared<Scan>(*scan), remove] { return ((*copy).*remove)(); }, [this, scan](const Result<void>& removed) {
        if (!removed) Shell::get().alert("Alert", text(removed.reason()));
        scan->loadScanInfo();
        refresh(scan);
    });
}

void ScansViewController::showSettings() {
    logEvent("settings_tapped");
    Shell::get().present(new SettingsViewController);
}
