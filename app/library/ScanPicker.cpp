#include "app/library/ScanPicker.h"

#include "app/shell/CellText.h"
#include "app/shell/Shell.h"
#include "app/shell/Text.h"

ScanPicker::ScanPicker(std::function<void(std::vector<ScanPtr>)> done) : done_(std::move(done)) {
    work("", Scan::loadAllScans, [this](std::vector<ScanPtr> scans) {
        scans_ = std::move(scans);
        loading_ = false;
        QList<PickerRow> rows;
        for (const ScanPtr& scan : scans_) {
            rows << PickerRow{text(scan->url.string()), text(scan->shownName()),
                              thumbnailAddress(scan->thumbnailURL().value_or(std::filesystem::path()))};
        }
        rows_.assign(rows);
    });
}

QString ScanPicker::title() const {
    if (selections_.isEmpty()) return "Choose Scans";
    return QString::number(count()) + " Scan" + (count() == 1 ? "" : "s") + " Selected";
}

void ScanPicker::toggle(const QString& id) {
    if (!selections_.removeOne(id)) selections_ << id;
    for (PickerRow row : rows_.all()) {
        if (row.id != id) continue;
        row.selected = selections_.contains(id);
        rows_.update(row);
        break;
    }
    Q_EMIT changed();
}

void ScanPicker::import() {
    std::vector<ScanPtr> chosen;
    for (const QString& id : selections_)
        for (const ScanPtr& scan : scans_) if (text(scan->url.string()) == id) chosen.push_back(scan);
    auto done = done_;
    Shell::get().dismiss(layer());
    if (!chosen.empty()) done(std::move(chosen));
}
