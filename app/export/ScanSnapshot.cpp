#include "app/export/ScanSnapshot.h"

#include "app/storage/FileExchange.h"
#include "core/base/Fence.h"

namespace fs = std::filesystem;

Result<ScanSnapshot> ScanSnapshot::take(const Scan& scan, What what, const fs::path& spare) try {
    std::unique_ptr<TemporaryFolder> folder;
    try {
        folder = std::make_unique<TemporaryFolder>(scan.url.parent_path());
    } catch (const fs::filesystem_error&) {
        folder = std::make_unique<TemporaryFolder>(spare);
    }
    std::vector<std::string> names;
    if (what == Models)
        names = {"textured_output.obj", "textured_output.jpg", "textured_output.mtl", "export_refined.obj", "export.obj", "info.json",
                 "thumb_00000.jpg", "frame_00000.jpg", "depth_00000.png", "points.ply"};
    const fs::path still = folder->path() / scan.url.filename();
    fs::create_directory(still);
    takeSnapshot(scan.url, still, names);
    auto opened = Scan::init(still);
    if (!opened) return Failure{"No valid model found"};
    for (const fs::directory_entry& entry : fs::recursive_directory_iterator(still))
        if (entry.is_symlink())
            if (auto stays = staysInFence(entry.path()); !stays) return stays.failure();
    return ScanSnapshot(std::move(folder), std::move(opened));
} catch (const fs::filesystem_error& error) {
    return Failure{"Can't read \"" + scan.url.string() + "\": " + error.code().message()};
} catch (const std::runtime_error& error) {
    return Failure{error.what()};
}
