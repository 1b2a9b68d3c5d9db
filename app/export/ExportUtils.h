#pragma once

#include "app/export/ExportType.h"
#include "app/storage/Scan.h"
#include "core/base/Job.h"

#include <span>
#include <vector>

using ExportedFiles = std::vector<std::filesystem::path>;

/// Where a format's files go.
struct ExportTarget {
    std::filesystem::path folder;
    std::string name;       ///< of the files, without ending; those that belong together share it
    bool archived = false;  ///< they will be packed: files that the scan has keep their names and may stay where they are

    std::filesystem::path file(const std::string& extension) const { return folder / (name + "." + extension); }
};

/// One format that a scan can be written in.
struct ExportFormat {
    ExportType type;
    const char* title;
    const char* subtitle;   ///< when to choose it
    const char* extension;  ///< of the first file; empty for the folder
    const char* event;      ///< what events call it: "las geo"
    bool cloud;             ///< points alone
    /// The files in the order in which they are shared. `exportTo` calls it.
    Result<ExportedFiles> (*write)(const Scan& scan, const ExportOptions& options, const ExportTarget& target, const Job& job);

    /// What the command line calls it: "las-geo".
    std::string name() const;
};

/// All formats, in the order in which they are listed.
std::span<const ExportFormat> exportFormats();
const ExportFormat& exportFormat(ExportType type);
/// What events call it, a service too.
std::string analyticsName(ExportType type);
std::optional<ExportType> exportType(std::string_view name);
