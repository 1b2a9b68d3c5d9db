#pragma once

#include "app/share/ExportListScreen.h"

/// The nine formats of point clouds, in three densities.
class PointCloudExportController : public ExportListScreen {
    Q_OBJECT
public:
    explicit PointCloudExportController(std::shared_ptr<Scan> scan);

private:
    void exportSelected(const ExportCellInfo& row) override;
    void confirmAndExport(ExportType type, const ExportOptions& options, bool confirmed);

    bool zipFiles_ = false;
    Density density_ = Density::Medium;
};
