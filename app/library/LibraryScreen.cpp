/*
 * Keeps the list behaviour that the libraries share, while `kind_` supplies the reading, the
 * removal and the words. `reload` fetches the entries on a worker into `entries_`, and the private
 * `refresh` derives the rows from them, the search, the selection and the sizes found so far, so
 * it has to follow a change to the entries, search or selection. Ids are folder paths and tie
 * rows, selection, sizes and pending deletions together. A deletion takes the entries off the list
 * at once and removes the folders afterwards on a worker.
 */
#include "app/library/LibraryScreen.h"

#include "app/shell/Events.h"
#include "app/shell/SettingsViewController.h"
#include "app/shell/Shell.h"
#include "app/shell/Text.h"
#include "app/storage/FolderListing.h"

namespace fs = std::filesystem;

void LibraryScreen::reload() {
    loading_ = true;
    Q_EMIT changed();
    // Each load gets a number. With loads 3 and 4 under way, the result of 3 is dropped even if it
    // arrives last, and `loading_` stays true until 4 is in.
    work("", kind_.load, [this, load = ++loads_](Loaded loaded) {
        if (load != loads_) return;
        // Rows that `deleteItems` has taken away must not return while their folders are still
        // being removed.
        std::erase_if(loaded.entries, [this](const Entry& entry) { return deleting_.contains(entry.cell.id); });
        entries_ = std::move(loaded.entries);
        loading_ = false;
        refresh();
        // `exchange` gives back the previous problem, so the same one isn't told after each
        // reload. A load without a problem resets this, and the problem is told again if it
        // returns.
        if (std::exchange(problem_, loaded.problem) != loaded.problem && !problem_.isEmpty()) Shell::get().alert("Alert", problem_);
    });
}

void LibraryScreen::refresh() {
    QList<LibraryCell> shown;
    // Collects the ids that pass the search. With A and B selected, a search that hides B leaves
    // only A selected, and clearing the search doesn't select B again.
    QSet<QString> present;
    QString wanted = search_.toLower();
    for (const Entry& entry : entries_) {
        if (!wanted.isEmpty() && !entry.cell.name.toLower().contains(wanted)) continue;
        present << entry.cell.id;
        LibraryCell cell = entry.cell;
        cell.selected = selected_.contains(cell.id);
        // With the version in the key, a folder that has changed misses its old size and gets an
        // empty one until `showSize` finds it anew.
        cell.size = sizes_.value(cell.id + cell.version);
        shown << cell;
    }
    selected_.intersect(present);   // only what is on screen may be deleted
    rows_.assign(shown);
    Q_EMIT changed();
}

void LibraryScreen::refresh(const ItemPtr& item) {
    // Rebuilds the cell of this one item without reading the library again; an item that isn't in
    // `entries_` any more changes nothing.
    for (Entry& known : entries_) if (known.item == item) known = kind_.entry(item);
    refresh();
}

LibraryScreen::ItemPtr LibraryScreen::find(const QString& id) const {
    for (const Entry& entry : entries_) if (entry.cell.id == id) return entry.item;
    return nullptr;
}

void LibraryScreen::setSearch(const QString& search) {
    if (search == search_) return;
    search_ = search;
    refresh();
}

QString LibraryScreen::summary() const {
    if (selecting_) return QString::number(selected_.size()) + " selected";
    // Counts the rows that pass the search, not all entries; 1 takes no plural s, 0 and 2 do.
    auto count = rows_.all().size();
    if (loading_ && !count) return "";
    return QString::number(count) + " " + kind_.noun + (count == 1 ? "" : "s");
}

QString LibraryScreen::noDataText() const {
    if (!rows_.all().isEmpty() || loading_) return "";
    if (search_.isEmpty() && !preparing_.isEmpty()) return preparing_;
    return search_.isEmpty() ? QString(kind_.noData) : "No " + title() + " found in search.";
}

void LibraryScreen::showPage(int page) {
    if (page != kind_.page && layer()) layer()->replace(otherPage());
}

void LibraryScreen::toggleSelectMode() {
    selecting_ = !selecting_;
    selected_.clear();
    refresh();
}

bool LibraryScreen::back() {
    // Takes one step per call: with a search in select mode, the first call clears the search, the
    // second ends select mode, and the third returns false to leave the step to the caller.
    if (!search_.isEmpty()) setSearch("");
    else if (selecting_) toggleSelectMode();
    else return false;
    return true;
}

void LibraryScreen::selectAll() {
    if (!selecting_) return;
    // Goes over the rows, not the entries, so items hidden by the search aren't selected.
    for (const LibraryCell& cell : rows_.all()) selected_ << cell.id;
    refresh();
}

void LibraryScreen::tap(const QString& id) {
    if (selecting_) {
        // `remove` returns false for an id that wasn't selected, which makes this a toggle.
        if (!selected_.remove(id)) selected_ << id;
        refresh();
    } else if (ItemPtr item = find(id)) {
        open(item);
    }
}

void LibraryScreen::showSize(const QString& id) {
    for (const Entry& entry : entries_) {
        if (entry.cell.id != id) continue;
        const QString key = id + entry.cell.version;
        if (sizes_.contains(key)) return;
        // The empty text marks the size as on its way, so a row that becomes visible again doesn't
        // start a second count.
        sizes_.insert(key, "");
        inBackground(this, [folder = fs::path(id.toStdString())] { return allocatedSizeOfDirectory(folder); },
                     [this, id, key](const Result<uint64_t>& size) {
            // Counts in millions of bytes without decimals: 2,600,000 bytes give "3 MB". A failed
            // count gives "0 MB".
            sizes_[key] = QString::number(size ? double(*size) * 1e-6 : 0, 'f', 0) + " MB";
            // Updates the one row in place. If the search hides it by now, the next `refresh`
            // takes the size from `sizes_`.
            for (LibraryCell cell : rows_.all()) {
                if (cell.id != id) continue;
                cell.size = sizes_[key];
                rows_.update(cell);
                break;
            }
        });
        return;
    }
}

void LibraryScreen::confirmDelete(const QString& id) {
    beforeDeleting({id}, [=, this](const QString& alsoLost) { confirmDelete({id}, alsoLost); });
}

void LibraryScreen::confirmDelete(const QSet<QString>& ids, const QString& alsoLost) {
    // The noun "scan" gives "Delete Scan" for one id and "Delete Scans" for more.
    const QString noun = kind_.noun, title = "Delete " + noun.left(1).toUpper() + noun.mid(1) + (ids.size() > 1 ? "s" : "");
    Shell::get().alert(title, "All " + noun + " data will be removed.\n" + alsoLost + "You cannot undo this action.",
                       {{.text = "Cancel", .role = Action::Cancel},
                        {.text = "Delete", .run = [=, this] { deleteItems(ids); }, .role = Action::Destructive}});
}

void LibraryScreen::beforeDeleting(const QSet<QString>& ids, std::function<void(const QString& alsoLost)> ask) {
    work("delete", [items = itemsOf(ids), find = kind_.alsoLost] { return find(items); }, std::move(ask));
}

std::vector<LibraryScreen::ItemPtr> LibraryScreen::itemsOf(const QSet<QString>& ids) const {
    std::vector<ItemPtr> items;
    for (const Entry& entry : entries_) if (ids.contains(entry.cell.id)) items.push_back(entry.item);
    return items;
}

void LibraryScreen::confirmDeleteSelected(QPointF anchor) {
    if (!selecting_ || selected_.isEmpty()) return;
    QString title = "Delete " + QString::number(selected_.size()) + (selected_.size() == 1 ? " Model" : " Models");
    Shell::get().menu(anchor, {{.text = title, .run = [this, ids = selected_] {
                                   // The menu is already a question, so a second one follows only
                                   // if something else would be lost. `ids` is a copy, because the
                                   // selection can change while the menu is open.
                                   beforeDeleting(ids, [=, this](const QString& alsoLost) { alsoLost.isEmpty() ? deleteItems(ids) : confirmDelete(ids, alsoLost); });
                               }, .role = Action::Destructive, .icon = "trash"},
                               {.text = "Cancel", .role = Action::Cancel, .icon = "x"}}, "Select Action:");
}

void LibraryScreen::deleteItems(const QSet<QString>& ids) {
    // Has to come before the erase, since `itemsOf` searches `entries_`; the shared pointers keep
    // the items alive for the worker.
    const std::vector<ItemPtr> items = itemsOf(ids);
    std::erase_if(entries_, [&](const Entry& entry) { return ids.contains(entry.cell.id); });
    deleting_ += ids;  // a load under way still finds them
    refresh();
    work("", [items, remove = kind_.remove] {
        // One failure doesn't stop the others from being removed; of several reasons, the last is
        // told.
        std::string reason;
        for (const ItemPtr& item : items)
            if (auto removed = remove(item.get()); !removed) reason = removed.reason();
        return reason;
    }, [this, ids](const std::string& reason) {
        // After a success the rows are gone already and nothing is read again. After a failure the
        // reload brings back what is still there, and it would filter those rows out if the ids
        // stayed in `deleting_`.
        deleting_ -= ids;
        if (reason.empty()) return;
        Shell::get().alert("Alert", text(reason));
        reload();
    });
}

void LibraryScreen::tellNoPlaces() {
    Shell::get().alert("No GPS " + title(), "Scans get a place on the map while \"GPS Tag Scans\" is on in the settings.",
                       {{.text = "OK", .role = Action::Cancel}, {.text = "Settings", .run = [this] { showSettings(); }}});
}

void LibraryScreen::showSettings() {
    logEvent("settings_tapped");
    Shell::get().present(new SettingsViewController);
}
