#include "app/export/ExportUtils.h"

#include "app/storage/AppSettings.h"
#include "app/storage/FolderCopy.h"
#include "core/base/OutputFile.h"
#include "core/exporters/Collada.h"
#include "core/exporters/MeshToCloud.h"
#include "core/exporters/ModelUtils.h"
#include "core/exporters/Stl.h"
#include "core/exporters/ZipArchive.h"
#include "core/exporters/fbx/FBXDocument.h"
#include "core/exporters/gltf/GLTFModel.h"
#include "platform/preferences/Folders.h"

#include <algorithm>

namespace fs = std::filesystem;

namespace {
constexpr const char* notTextured = "Model has not been textured yet";

fs::path folderFor(const Scan& scan, const ExportOptions& options) {
    if (!options.folder.empty()) return options.folder;
    return options.useTempDir ? fs::temp_directory_path() : scan.url;
}

fs::path outputFor(const Scan& scan, const ExportOptions& options, const char* extension, const char* defaultName = "model") {
    auto name = [&](bool forceDefault) {
        return scan.exportFileName(extension, options.modelName.value_or(defaultName), options.appendDateToName, forceDefault);
    };
    std::string file = name(options.forceDefaultTitle);
    if (file.starts_with('.')) file = name(true);  // a title of signs that no file name takes
    return folderFor(scan, options) / file;
}

Result<ExportedFiles> outcome(const Result<void>& written, ExportedFiles files, const std::string& trouble = {}) {
    if (written) return files;
    return Failure{trouble.empty() ? written.reason() : trouble + ": " + written.reason()};
}

bool isTextured(const Scan& scan, const ExportOptions& options) { return options.textureEnabled && scan.hasTexturedModel(); }

Result<ExportedFiles> exportUSDZ(const Scan& scan, const ExportOptions& options, const Job&) {
    // The package's home is the scan's folder, from where it is also previewed.
    const fs::path usdz = options.folder.empty() ? scan.usdzURL() : outputFor(scan, options, "usdz");
    if (isTextured(scan, options))
        return outcome(ModelUtils::exportTexturedUSDZ(scan.url / "textured_output.obj", scan.url / "textured_output.jpg", usdz), {usdz});
    const auto mesh = scan.meshURL();
    if (!mesh) return Failure{"No valid model found"};
    return outcome(ModelUtils::exportUntexturedUSDZ(*mesh, usdz), {usdz});
}

Result<ExportedFiles> exportUSDC(const Scan& scan, const ExportOptions& options, const Job&) {
    const fs::path usdc = outputFor(scan, options, "usdc"), texture = scan.url / "textured_output.jpg";
    if (isTextured(scan, options))
        return outcome(ModelUtils::exportTexturedUSDC(scan.url / "textured_output.obj", texture.filename(), usdc), {usdc, texture});
    const auto mesh = scan.meshURL();
    if (!mesh) return Failure{"No valid model found"};
    return outcome(ModelUtils::exportUntexturedUSDC(*mesh, usdc), {usdc});
}

Result<ExportedFiles> prepareModelForExport(const Scan& scan, bool binary, const ExportOptions& options) {
    auto model = GLTFModel::initWithURL(scan.url / (isTextured(scan, options) ? "textured_output.obj" : "export.obj"));
    if (!model) return model.failure();
    const fs::path output = outputFor(scan, options, binary ? "glb" : "gltf");
    return outcome(model->save(output), {output});
}
Result<ExportedFiles> exportGLB(const Scan& scan, const ExportOptions& options, const Job&) { return prepareModelForExport(scan, true, options); }
Result<ExportedFiles> exportGLTF(const Scan& scan, const ExportOptions& options, const Job&) { return prepareModelForExport(scan, false, options); }

Result<ExportedFiles> exportFBX(const Scan& scan, const ExportOptions& options, const Job&) {
    const bool textured = isTextured(scan, options);
    const auto mesh = textured ? scan.url / "textured_output.obj" : scan.untexturedMeshURL();
    if (!mesh) return Failure{"No valid model found"};
    const fs::path output = outputFor(scan, options, "fbx");
    return outcome(FBXExport(*mesh, output, textured ? scan.url / "textured_output.jpg" : fs::path(), true), {output});
}

Result<ExportedFiles> exportSTL(const Scan& scan, const ExportOptions& options, const Job&) {
    const std::string trouble = "There was a problem exporting to STL";
    const auto mesh = scan.meshURL();
    if (!mesh) return Failure{trouble + ".\nNo valid file found"};
    const fs::path output = outputFor(scan, options, "stl");
    return outcome(convertObjToSTL(*mesh, output), {output}, trouble);
}

Result<ExportedFiles> exportDAE(const Scan& scan, const ExportOptions& options, const Job&) {
    const std::string trouble = "There was a problem exporting to DAE";
    if (!scan.hasTexturedModel()) return Failure{notTextured};
    auto text = readFile(resourcesFolder() / "dae_textured_template.xml");
    if (!text) return Failure{trouble + ": " + text.reason()};
    const fs::path output = outputFor(scan, options, "dae"), texture = scan.url / "textured_output.jpg";
    return outcome(convertObjToDAE_textured(scan.url / "textured_output.obj", output, texture.filename(), std::move(*text)), {output, texture}, trouble);
}

Result<ExportedFiles> exportOBJ(const Scan& scan, const ExportOptions& options, const Job&) {
    if (isTextured(scan, options)) {
        ExportedFiles files;
        for (const char* name : {"textured_output.obj", "textured_output.jpg", "textured_output.mtl"}) files.push_back(scan.url / name);
        return files;
    }
    const auto mesh = options.textureEnabled ? scan.untexturedMeshURL() : scan.meshURL();
    if (!mesh) return Failure{"No valid model found"};
    return ExportedFiles{*mesh};
}

Result<ExportedFiles> exportFolder(const Scan& scan, const ExportOptions&, const Job&) { return ExportedFiles{scan.url}; }

template <ExportType type>
Result<ExportedFiles> exportPointCloud(const Scan& scan, const ExportOptions& options, const Job& job) {
    if (type == ExportType::POINTCLOUD_LAS_GEO && !scan.location())
        return Failure{"This feature requires GPS information.\nEnable GPS tagging from the settings view"};
    const auto mesh = scan.meshURL();
    if (!mesh) return Failure{"No valid model found"};
    const fs::path output = outputFor(scan, options, analyticsName(type).substr(0, 3).c_str(), "point_cloud");
    const PointCloudExportOptions flags{type == ExportType::POINTCLOUD_XYZRGB, type == ExportType::POINTCLOUD_XYZRGB_SPACES,
                                        type == ExportType::POINTCLOUD_LAS_GEO};
    return outcome(convert_mesh_to_cloud(*mesh, scan.url / "textured_output.jpg", output, voxelSize(options.density), flags, job), {output});
}

using enum ExportType;
constexpr ExportFormat formats[] = {
    {USDZ, "USDZ", "Share in AR with iMessage", "usdz", exportUSDZ},
    {OBJ, "OBJ", "Larger file size but well supported", "obj", exportOBJ},
    {GLTF, "GLTF", "Share in AR for Android devices", "gltf", exportGLTF},
    {GLB, "GLB", "GLTF in a single binary file", "glb", exportGLB},
    {STL, "STL", "Un-textured file used in 3d printing", "stl", exportSTL},
    {FOLDER, "All Data", "Includes captured images", "", exportFolder},
    {DAE, "DAE", "Compatible with SketchUp", "dae", exportDAE},
    {FBX, "FBX", "FBX", "fbx", exportFBX},
    {USDC, "USDC", "USD layer beside its texture", "usdc", exportUSDC},
    {POINTCLOUD_XYZRGB, "XYZ color", "x,y,z,r,g,b  color 0-255 (CloudCompare)", "xyz", exportPointCloud<POINTCLOUD_XYZRGB>},
    {POINTCLOUD_PLY, "PLY", "PLY with color 0-255 ", "ply", exportPointCloud<POINTCLOUD_PLY>},
    {POINTCLOUD_PTS, "PTS", "Ascii format:  x,y,z,I,r,g,b   (UE4)", "pts", exportPointCloud<POINTCLOUD_PTS>},
    {POINTCLOUD_LAS, "LAS", "LAS in meters with color", "las", exportPointCloud<POINTCLOUD_LAS>},
    {POINTCLOUD_LAS_GEO, "LAS Geo-Referenced", "GPS Coords as long,lat,alt ( EPSG:4326 ) ", "las", exportPointCloud<POINTCLOUD_LAS_GEO>},
    {POINTCLOUD_E57, "E57", "E57 in meters with color", "e57", exportPointCloud<POINTCLOUD_E57>},
    {POINTCLOUD_PCD, "PCD", "PCD color as packed float", "pcd", exportPointCloud<POINTCLOUD_PCD>},
    {POINTCLOUD_XYZ, "XYZ no color", "XYZ comma separated x,y,z", "xyz", exportPointCloud<POINTCLOUD_XYZ>},
    {POINTCLOUD_XYZRGB_SPACES, "XYZ color, space delimited", "x y z r g b   color 0-255", "xyz", exportPointCloud<POINTCLOUD_XYZRGB_SPACES>},
};

bool sameContent(const fs::path& a, const fs::path& b) {
    auto first = MappedFile::open(a), second = MappedFile::open(b);
    return first && second && first->text() == second->text();
}

/// A copy that isn't in place yet.
Result<OutputFile> prepareCopy(const fs::path& from, const fs::path& to) {
    OutputFile copy(to);
    std::error_code error;
    if (copy.ok()) fs::copy_file(from, copy.temporaryPath(), fs::copy_options::overwrite_existing, error);
    if (error) return Failure{"Can't write \"" + to.string() + "\": " + error.message()};
    if (auto closed = copy.close(); !closed) return closed.failure();
    return copy;
}

Result<ExportedFiles> deliverFolder(const fs::path& folder, const fs::path& destination) try {
    const fs::path target = destination / folder.filename();
    const Failure taken{"\"" + target.string() + "\" exists already"};
    if (fs::exists(fs::symlink_status(target))) return taken;
    const TemporaryFolder work(destination);
    const fs::path copy = work.path() / "copy";
    fs::create_directory(copy);
    copyFolder(folder, copy);
    const int error = renameToFree(copy, target);
    if (error == EEXIST || error == ENOTEMPTY) return taken;
    if (error) throw fs::filesystem_error("rename", target, {error, std::generic_category()});
    return ExportedFiles{target};
} catch (const fs::filesystem_error& error) {
    return Failure{"Can't copy the scan into \"" + destination.string() + "\": " + error.code().message()};
}
}

std::string ExportFormat::name() const {
    std::string name = analyticsName(type);
    std::replace(name.begin(), name.end(), ' ', '-');
    return name;
}

std::span<const ExportFormat> exportFormats() { return formats; }

bool zipsAlways(const Scan& scan, ExportType type) {
    return (type == OBJ || type == DAE) && AppSettings::alwaysZipObjFiles.get() && scan.hasTexturedModel();
}

Result<ExportedFiles> deliver(const Scan& scan, const ExportedFiles& files, const ExportOptions& options, const fs::path& destination, const Job& job) {
    if (options.zipFilesEnabled) {
        ExportOptions there = options;
        there.folder = destination;
        const fs::path archive = outputFor(scan, there, "zip", "archive");
        return outcome(writeZipArchive(files, archive, job), {archive});
    }
    if (files.size() == 1 && files[0] == scan.url) return deliverFolder(scan.url, destination);

    std::vector<OutputFile> copies;
    std::vector<std::pair<fs::path, fs::path>> moves;
    ExportedFiles targets;
    for (const fs::path& file : files) {
        const fs::path target = targets.emplace_back(destination / file.filename());
        if (file.parent_path() != scan.url) {
            moves.emplace_back(file, target);
            continue;
        }
        std::error_code error;
        const bool present = fs::exists(target, error);
        if (present && sameContent(file, target)) continue;
        if (present)  // the scan's own files are called the same in all scans
            return Failure{"\"" + target.string() + "\" belongs to another export: choose another folder or a ZIP archive"};
        auto copy = prepareCopy(file, target);
        if (!copy) return copy.failure();
        copies.push_back(std::move(*copy));
    }
    for (OutputFile& copy : copies)
        if (auto placed = copy.commit(); !placed) return placed.failure();
    for (const auto& [from, to] : moves) {
        std::error_code error;
        fs::rename(from, to, error);
        if (error) return Failure{"Can't write \"" + to.string() + "\": " + error.message()};
    }
    return targets;
}
