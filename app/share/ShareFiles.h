#pragma once

#include "app/export/ExportTo.h"

#include <QString>

#include <memory>

/// The folder where exports go: what the user typed last, at first the one for downloads.
QString exportFolder();
void setExportFolder(const QString& folder);

/// Exports a scan into that folder behind a progress panel, then shows the files and offers to hand them on.
/// A failure is told as `trouble` with its reason.
void exportAndShare(const std::shared_ptr<Scan>& scan, ExportType type, const ExportOptions& options, const QString& trouble);
