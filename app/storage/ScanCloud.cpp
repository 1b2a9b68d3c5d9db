#include "app/storage/ScanCloud.h"

#include "app/storage/FileExchange.h"
#include "core/base/OutputFile.h"
#include "core/geometry/SimpleCloud.h"

#include <Eigen/LU>

#include <chrono>

namespace fs = std::filesystem;

namespace {
constexpr const char* cloudName = "points.ply";
constexpr float spacing = 0.008f;   // metres between points

bool isEdited(const Scan& scan) { return !scan.shownFromCaptured().isIdentity(1e-6f); }

/// The time that a mesh's cloud gets, by which both are known to belong together: whatever moves, replaces or deletes
/// the mesh makes the cloud old. Meshes written at the same moment differ by their size. Earlier versions left the cloud of an
/// edited model in that model's coordinates, with a mark a millisecond earlier.
fs::file_time_type markOf(const Scan& scan, const fs::path& mesh) {
    return fs::last_write_time(mesh) + std::chrono::nanoseconds(fs::file_size(mesh) % 1'000'000 + (isEdited(scan) ? 1'000'000 : 0));
}
}

bool hasCachedCloud(const Scan& scan) {
    std::error_code error;
    return fs::exists(scan.url / cloudName, error) && scan.meshURL() && !(scan.scanInfo && scan.scanInfo->captureMode == ScanMode::PointCloud);
}

Result<fs::path> cloudForAligning(const Scan& scan, const Job& job) try {
    const fs::path cloud = scan.url / cloudName;
    const auto mesh = scan.meshURL();
    if (fs::exists(cloud) && (!hasCachedCloud(scan) || fs::last_write_time(cloud) == markOf(scan, *mesh))) return cloud;
    if (!mesh) return Failure{"\"" + scan.url.string() + "\" has neither mesh nor points"};

    const auto mark = markOf(scan, *mesh);   // before the snapshot, whose files may be copies
    // Mesh and texture must belong together.
    const TemporaryFolder work(scan.url);
    const fs::path now = work.path() / "now", made = work.path() / cloudName;
    fs::create_directory(now);
    takeSnapshot(scan.url, now, {"textured_output.obj", "textured_output.jpg", "export_refined.obj", "export.obj", "info.json"});
    const auto snapshot = Scan::init(now);
    const auto source = snapshot ? snapshot->meshURL() : std::nullopt;
    if (!source) return Failure{"\"" + scan.url.string() + "\" has no mesh any more"};
    if (auto written = snapshot->exportPointCloud(made, spacing); !written) return written.failure();
    if (isEdited(*snapshot)) {
        SimpleCloud points;
        if (auto read = points.loadCloud(made); !read) return read.failure();
        points.transform(snapshot->shownFromCaptured().inverse());
        if (auto written = points.save(made); !written) return written.failure();
    }
    if (job.cancelled()) return Failure::cancelled();
    fs::last_write_time(made, mark);
    fs::rename(made, cloud);
    return cloud;
} catch (const fs::filesystem_error& error) {
    return Failure{"Can't make the points of \"" + scan.url.string() + "\": " + error.code().message()};
} catch (const std::runtime_error& error) {
    return Failure{"Can't make the points of \"" + scan.url.string() + "\": " + error.what()};
}
