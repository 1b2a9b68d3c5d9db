#pragma once

#include "app/storage/Scan.h"

#include <QString>

#include <functional>
#include <memory>

class QObject;

// What library and viewer let the user write into a scan's record. A scan whose record is damaged tells why that can't be.

/// Asks for a title, beginning with the present one, and stores it; `done` follows unless `owner` is gone by then.
void renameScan(const std::shared_ptr<Scan>& scan, QObject* owner, std::function<void()> done);
/// Opens the screen of notes and code.
void openScanNotes(const std::shared_ptr<Scan>& scan);
