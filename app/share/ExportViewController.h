#pragma once

#include "app/share/ExportListScreen.h"
#include "app/share/OrvalisServerService.h"

/// The "Share" screen: every way for a scan to leave the program.
class ExportViewController : public ExportListScreen {
    Q_OBJECT
public:
    explicit ExportViewController(std::shared_ptr<Scan> scan);
    void appear() override { readLogins(); }
    void showOptions(int row) override;

    /// What to upload to the scan server; no row asks that.
    void showServerUploadOptions();

private:
    void exportSelected(const ExportCellInfo& row) override;
    bool hasOptions(ExportType type) const override { return type == ExportType::SKETCHFAB && sketchfabLogin_; }

    void readLogins();
    void sketchfabTapped();
    void confirmSketchfabUpload();
    void p3dinTapped();

    bool textured_;
    bool sketchfabLogin_ = false;
};
