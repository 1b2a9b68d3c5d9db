#pragma once

#include "app/export/ExportUtils.h"

/// Writes a scan in a format into a folder, which is made when it is missing, and tells the files in the order in
/// which they are shared. Nothing there is replaced: a file that is the same already stays, else the next free name
/// is taken ("Chair 2.glb"). After a failure or a cancelled run nothing remains, and the reason is a sentence for the
/// user. Whoever needs a fixed name lets it write into a TemporaryFolder and renames the file.
Result<ExportedFiles> exportTo(const Scan& scan, const ExportFormat& format, const ExportOptions& options,
                               const std::filesystem::path& folder, const Job& job = {});

/// Writes the scan as a USDZ package into its own folder, at `Scan::usdzURL`, in place of an earlier one.
Result<void> keepUSDZ(const Scan& scan, const Job& job = {});

/// Whether the setting asks for an archive of this export, unasked: textured models of several files.
bool zipsAlways(const Scan& scan, ExportType type);
