#include "app/viewer/ScanNotesViewController.h"

#include "app/shell/Shell.h"

ScanNotesViewController::ScanNotesViewController(std::shared_ptr<Scan> scan)
    : FormScreen("Scan Info"), currentScan_(std::move(scan)) {
    auto add = [this](const QString& header, const QString& placeholder, std::optional<std::string> ScanInfo::*field) {
        QString text;
        if (const auto& info = currentScan_->scanInfo) text = QString::fromStdString((*info.*field).value_or(""));
        form()->section(header);
        form()->area("", text, [this, field](const QString& changed) { change(field, changed); })->detail = placeholder;
    };
    add("Scan Notes", "Enter text here", &ScanInfo::meta_notes);
    add("Code:", "Enter code here", &ScanInfo::meta_code);
}

void ScanNotesViewController::change(std::optional<std::string> ScanInfo::*field, const QString& text) {
    if (!currentScan_->scanInfo) return;
    auto& value = *currentScan_->scanInfo.*field;
    if (text.isEmpty()) value.reset(); else value = text.toStdString();
    if (auto saved = currentScan_->saveScanInfo(); !saved) Shell::get().showBanner(QString::fromStdString(saved.reason()));
}
