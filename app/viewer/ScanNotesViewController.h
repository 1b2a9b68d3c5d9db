#pragma once

#include "app/shell/Form.h"
#include "app/storage/Scan.h"

/// Notes and code of one scan. Every change is written at once, so there is nothing to save.
class ScanNotesViewController : public FormScreen {
    Q_OBJECT
public:
    explicit ScanNotesViewController(std::shared_ptr<Scan> scan);

private:
    /// An emptied text leaves the record.
    void change(std::optional<std::string> ScanInfo::*field, const QString& text);

    std::shared_ptr<Scan> currentScan_;
};
