#include "app/storage/ScanCloud.h"

#include "app/storage/FileExchange.h"
#include "core/base/OutputFile.h"

#include <chrono>

namespace fs = std::filesystem;

namespace {
constexpr const char* cloudName = "points.ply";
constexpr float spacing = 0.008f;   // metres between points

/// The time that a mesh's cloud gets, by which both are known to belong together: whatever moves, replaces or deletes
/// the mesh makes the cloud old. Meshes written at the same moment differ by their size.
fs::file_time_type markOf(const fs::path& mesh) { return fs::last_write_time(mesh) + std::chrono::nanoseconds(fs::file_size(mesh) % 1'000'000); }
}

bool hasCachedCloud(const Scan& scan) {
    std::error_code error;
    return fs::exists(scan.url / cloudName, error) && scan.meshURL() && !(scan.scanInfo && scan.scanInfo->captureMode == ScanMode::PointCloud);
}

Result<fs::path> cloudForAligning(const Scan& scan, const Job& job) try {
    const fs::path cloud = scan.url / cloudName;
    const auto mesh = scan.meshURL();
    if (fs::exists(cloud) && (!hasCachedCloud(scan) || fs::last_write_time(cloud) == markOf(*mesh))) return cloud;
    if (!mesh) return Failure{"\"" + scan.url.string() + "\" has neither mesh nor points"};

    const auto mark = markOf(*mesh);   // before the snapshot, whose files may be copies
    // Mesh and texture must belong together.
    const TemporaryFolder work(scan.url);
    const fs::path now = work.path() / "now", made = work.path() / cloudName;
    fs::create_directory(now);
    takeSnapshot(scan.url, now, {"textured_output.obj", "textured_output.jpg", "export_refined.obj", "export.obj"});
    const auto snapshot = Scan::init(now);
    const auto source = snapshot ? snapshot->meshURL() : std::nullopt;
    if (!source) return Failure{"\"" + scan.url.string() + "\" has no mesh any more"};
    if (auto written = snapshot->exportPointCloud(made, spacing); !written) return written.failure();
    if (job.cancelled()) return Failure{"Cancelled"};
    fs::last_write_time(made, mark);
    fs::rename(made, cloud);
    return cloud;
} catch (const fs::filesystem_error& error) {
    return Failure{"Can't make the points of \"" + scan.url.string() + "\": " + error.code().message()};
}
