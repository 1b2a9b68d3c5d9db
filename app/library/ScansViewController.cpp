#include "app/library/ScansViewController.h"

#include "app/ar/VirtualObjectsViewController.h"
#include "app/shell/CellText.h"
#include "app/library/Interrupted.h"
#include "app/library/ProjectsViewController.h"
#include "app/viewer/ScanRecord.h"
#include "app/maps/MapScreen.h"
#include "app/share/ExportViewController.h"
#include "app/shell/Background.h"
#include "app/shell/Events.h"
#include "app/shell/Text.h"
#include "app/storage/AppSettings.h"
#include "app/storage/Crop.h"
#include "app/storage/DateText.h"
#include "app/storage/JournalState.h"
#include "app/storage/OwnNames.h"
#include "app/storage/UnitsUtils.h"
#include "core/base/Parallel.h"

#include <tuple>
#include <utility>

namespace fs = std::filesystem;

namespace {
QString measurements(const Scan& scan) {
    const auto box = boxAroundModel(scan);
    if (!box) return "No Measurements";
    const auto& points = box->points;
    auto length = [&](int corner) { return text(UnitsUtils::formatLength((points[size_t(corner)] - points[0]).norm())); };
    return "L:" + length(3) + " | W:" + length(1) + " | H:" + length(4);
}
}

const LibraryScreen::Kind ScansViewController::kind{
    scans, "Scans", "scan", "cube-transparent", "No Scans.\nCapture one, and it appears here.", load, entry,
    [](const void* scan) { return static_cast<const Scan*>(scan)->remove(); },
    [](const std::vector<ItemPtr>& scans) {
        std::vector<fs::path> folders;
        for (const ItemPtr& scan : scans) folders.push_back(static_cast<const Scan*>(scan.get())->url);
        return projectsThatMiss(folders);
    },
};

ScansViewController::ScansViewController() : LibraryScreen(kind) {
    connect(&Shell::get(), &Shell::scansChanged, this, &ScansViewController::reload);
    const auto shown = [] {   // what the rows tell, and in which units
        return std::tuple(AppSettings::showScanCodeInScansListView.get(), AppSettings::showMeasurementsInScansListView.get(),
                          AppSettings::isMetric.get(), AppSettings::measurementDisplayDecimal.get());
    };
    connect(&Shell::get(), &Shell::settingsChanged, this, [this, shown, last = shown()]() mutable {
        if (const auto now = shown(); std::exchange(last, now) != now) reload();
    });
}

LibraryScreen::Loaded ScansViewController::load() {
    auto all = Scan::loadAllScans();
    std::vector<Entry> entries(all.size());
    parallelFor(all.size(), [&](size_t i) { entries[i] = entry(all[i]); });
    return {std::move(entries), ""};
}

LibraryScreen::Entry ScansViewController::entry(ItemPtr item) {
    const auto scan = std::static_pointer_cast<Scan>(item);
    LibraryCell cell;
    const auto& info = scan->scanInfo;
    cell.id = text(scan->url.string());
    cell.version = fileVersion(scan->url);
    cell.date = text(relativeDate(scan->creationDate)), cell.title = text(scan->shownName());
    if (info && info->title) {
        cell.name = cell.title;
        if (!AppUI::isPhone()) cell.path = "path: " + text(scan->url.filename().string());
    }
    if (info && info->meta_code && AppSettings::showScanCodeInScansListView.get()) cell.title = text(*info->meta_code);

    if (AppSettings::showMeasurementsInScansListView.get()) cell.info = measurements(*scan);
    else if (info && info->numFaces >= 1)
        cell.info = text(UnitsUtils::formatCount(info->numVertices)) + " Vertices, " + QString::number(scan->numFrameImages()) +
                    (scan->numFrameImages() == 1 ? " Image" : " Images");

    if (journalState(scan->url) != JournalState::None) cell.tags << "UNFINISHED";
    if (scan->hasTexturedModel()) cell.tags << "TEXTURED";
    if (std::error_code error; fs::exists(scan->url / "points.ply", error)) cell.tags << "POINT CLOUD";
    if (info && info->captureMode == ScanMode::TrueDepth) cell.tags << "TRUEDEPTH";
    if (scan->location()) cell.tags << "GPS";
    cell.favorite = info && info->isFavorite == 1;

    cell.thumbnail = thumbnailAddress(scan->thumbnailURL().value_or(fs::path()));
    return {std::move(item), cell};
}

void ScansViewController::open(const ItemPtr& item) { openScan(std::static_pointer_cast<Scan>(item)); }

LibraryScreen* ScansViewController::otherPage() const { return new ProjectsViewController; }

void ScansViewController::save(const ScanPtr& scan) {
    if (auto saved = scan->saveScanInfo(); !saved) Shell::get().alert("Alert", text(saved.reason()));
    refresh(scan);
}

void ScansViewController::showScansMap() {
    auto scans = items<Scan>();
    std::erase_if(scans, [](const ScanPtr& scan) { return !scan->location(); });
    if (scans.empty()) return tellNoPlaces();
    Shell::get().present(new ScansMapViewController(scans, openScanFolder), Layer::FullScreen);
}

void ScansViewController::arModeTapped() {
    work("AR", [] { return ScanVirtualObject::availableObjects(); }, [](const std::vector<std::shared_ptr<ScanVirtualObject>>& objects) {
        if (objects.empty()) return Shell::get().alert("No Favorites", "Favorite scans can be placed in your room.\nTap the heart of a scan to make it one.");
        Shell::get().present(new VirtualObjectsViewController, Layer::FullScreen);
    });
}

void ScansViewController::toggleFavorite(const QString& id) {
    logEvent("favorite_scan");
    ScanPtr scan = scanAt(id);
    if (!scan || !scan->scanInfo) return;
    scan->scanInfo->isFavorite = scan->scanInfo->isFavorite == 1 ? 0 : 1;
    save(scan);
}

void ScansViewController::rename(const QString& id) {
    if (ScanPtr scan = scanAt(id))
        renameScan(scan, this, [this, scan] { refresh(scan); });
}

void ScansViewController::editNotes(const QString& id) {
    if (ScanPtr scan = scanAt(id)) openScanNotes(scan);
}

void ScansViewController::duplicate(const QString& id) {
    ScanPtr scan = scanAt(id);
    if (!scan) return;
    runWithHud("Duplicating", [scan](const Job& job) {
        noteLeftOut(scan->url, job);
        return scan->duplicate();
    }, [this](const Result<fs::path>& copy) {
        if (!copy) Shell::get().alert("Alert", "Error duplicating scan\n" + text(copy.reason()));
        reload();
    }, /*cancellable*/ false);
}

void ScansViewController::showActions(const QString& id, QPointF anchor) {
    ScanPtr scan = scanAt(id);
    if (!scan || selecting()) return;
    bool favorite = scan->scanInfo && scan->scanInfo->isFavorite == 1;
    Shell::get().menu(anchor, {
        {.text = "Open", .run = [=, this] { tap(id); }, .icon = "cube"},
        {.text = favorite ? "Remove Favorite" : "Favorite", .run = [=, this] { toggleFavorite(id); }, .icon = "heart"},
        {.text = "Rename", .run = [=, this] { rename(id); }, .icon = "pencil-simple"},
        {.text = "Notes", .run = [=, this] { editNotes(id); }, .icon = "note-pencil"},
        {.text = "Share Model", .run = [=] { Shell::get().present(new ExportViewController(scan)); }, .icon = "export"},
        {.text = "Duplicate Model", .run = [=, this] { duplicate(id); }, .icon = "copy"},
        {.text = "Delete Model", .run = [=, this] { showDeleteOptions(id); }, .role = Action::Destructive, .icon = "trash"},
    });
}

void ScansViewController::showDeleteOptions(const QString& id) {
    ScanPtr scan = scanAt(id);
    if (!scan) return;
    QList<Action> actions{{.text = "All Data", .run = [=, this] { deleteItems({id}); }, .role = Action::Destructive}};
    QString message = "Choose what data to delete\n";
    auto offer = [&](const char* title, Result<void> (Scan::*remove)(), ModelChange change) {
        if (const QString lost = text(lostEdits(*scan, change).sentences()); !lost.isEmpty()) message += title + (":" + lost) + "\n";
        actions << Action{.text = title, .run = [=, this] { deleteModel(scan, remove); }, .role = Action::Destructive};
    };
    if (std::error_code error; fs::exists(scan->url / "export_refined.obj", error))
        offer("Refined Mesh", &Scan::deleteRefinedMesh, ModelChange::DeleteRefined);
    if (scan->hasTextureFiles()) offer("Textured Mesh", &Scan::deleteTexturedMesh, ModelChange::DeleteTexture);
    actions << Action{.text = "Cancel", .role = Action::Cancel};
    beforeDeleting({id}, [=](const QString& alsoLost) { Shell::get().alert("Delete Scan", (message + alsoLost).trimmed(), actions); });
}

void ScansViewController::deleteModel(const ScanPtr& scan, Result<void> (Scan::*remove)()) {
    work("", [copy = std::make_shared<Scan>(*scan), remove] { return ((*copy).*remove)(); }, [this, scan](const Result<void>& removed) {
        if (!removed) Shell::get().alert("Alert", text(removed.reason()));
        scan->loadScanInfo();
        refresh(scan);
    });
}
