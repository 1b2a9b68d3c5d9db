#pragma once

#include "app/export/ExportType.h"
#include "app/storage/Scan.h"
#include "core/base/Job.h"

#include <span>
#include <vector>

using ExportedFiles = std::vector<std::filesystem::path>;

/// One format that a scan can be written in.
struct ExportFormat {
    ExportType type;
    const char* title;
    const char* subtitle;   ///< when to choose it
    const char* extension;  ///< of the first file; empty for the folder
    /// The files in the order in which they are shared. Those that the scan has anyway stay in its folder.
    Result<ExportedFiles> (*write)(const Scan& scan, const ExportOptions& options, const Job& job);

    /// What the command line calls it: "las-geo".
    std::string name() const;
};

/// All formats, in the order in which they are listed.
std::span<const ExportFormat> exportFormats();

/// Whether this export gets zipped without being asked to: textured models of several files, unless the settings differ.
bool zipsAlways(const Scan& scan, ExportType type);

/// Puts exported files into `destination`, zipped into one archive if the options say so. The scan's own files are
/// copied; the others move, so they must lie on the same disk. No other export's texture or folder is replaced.
Result<ExportedFiles> deliver(const Scan& scan, const ExportedFiles& files, const ExportOptions& options,
                              const std::filesystem::path& destination, const Job& job = {});
