#include "app/storage/ScanCloud.h"

#include "app/storage/FileExchange.h"
#include "core/base/OutputFile.h"

namespace fs = std::filesystem;

namespace {
constexpr const char* cloudName = "points.ply";
constexpr float spacing = 0.008f;   // metres between points
}

bool hasCachedCloud(const Scan& scan) {
    std::error_code error;
    return fs::exists(scan.url / cloudName, error) && scan.meshURL() && !(scan.scanInfo && scan.scanInfo->captureMode == ScanMode::PointCloud);
}

Result<fs::path> cloudForAligning(const Scan& scan, const Job& job) try {
    const fs::path cloud = scan.url / cloudName;
    const auto mesh = scan.meshURL();
    if (fs::exists(cloud) && (!hasCachedCloud(scan) || fs::last_write_time(cloud) >= fs::last_write_time(*mesh))) return cloud;
    if (!mesh) return Failure{"\"" + scan.url.string() + "\" has neither mesh nor points"};

    // Mesh and texture must belong together, and whoever changes them meanwhile makes this cloud old.
    const TemporaryFolder work(scan.url);
    const fs::path now = work.path() / "now", made = work.path() / cloudName;
    fs::create_directory(now);
    takeSnapshot(scan.url, now, {"textured_output.obj", "textured_output.jpg", "export_refined.obj", "export.obj"});
    const auto snapshot = Scan::init(now);
    const auto source = snapshot ? snapshot->meshURL() : std::nullopt;
    if (!source) return Failure{"\"" + scan.url.string() + "\" has no mesh any more"};
    const auto time = fs::last_write_time(*source);
    if (auto written = snapshot->exportPointCloud(made, spacing); !written) return written.failure();
    if (job.cancelled()) return Failure{"Cancelled"};
    fs::last_write_time(made, time);
    fs::rename(made, cloud);
    return cloud;
} catch (const fs::filesystem_error& error) {
    return Failure{"Can't make the points of \"" + scan.url.string() + "\": " + error.code().message()};
}
