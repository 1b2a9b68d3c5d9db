#pragma once

#include "app/export/ExportUtils.h"
#include "app/shell/Form.h"

#include <memory>

/// The "Share" screen: saves a scan in any format of the export table.
class ExportViewController : public FormScreen {
    Q_OBJECT
public:
    explicit ExportViewController(std::shared_ptr<Scan> scan);

private:
    void exportSelected(const ExportFormat& format);

    std::shared_ptr<Scan> currentScan_;
    bool textured_;
    Density density_ = Density::Medium;
    QString folder_;  ///< where the files go
};
