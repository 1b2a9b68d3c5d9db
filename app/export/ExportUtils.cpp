#include "app/export/ExportUtils.h"

#include "app/storage/AppSettings.h"
#include "core/base/OutputFile.h"
#include "core/exporters/Collada.h"
#include "core/exporters/MeshToCloud.h"
#include "core/exporters/Model.h"
#include "core/exporters/ModelUtils.h"
#include "core/exporters/Stl.h"
#include "core/exporters/fbx/FBXDocument.h"
#include "core/exporters/gltf/GLTFModel.h"
#include "core/geometry/SimpleObjMesh.h"
#include "platform/net/Address.h"
#include "platform/preferences/Folders.h"

#include <Eigen/LU>
#include <algorithm>

namespace fs = std::filesystem;

namespace {
constexpr const char *model = "textured_output.obj", *picture = "textured_output.jpg", *library = "textured_output.mtl";

Result<ExportedFiles> outcome(const Result<void>& written, ExportedFiles files, const std::string& trouble = {}) {
    if (written) return files;
    return Failure{trouble.empty() ? written.reason() : trouble + ": " + written.reason()};
}

Failure noModel(const Scan& scan, const char* otherwise = "No valid model found") {
    std::error_code error;
    return Failure{fs::exists(scan.url / "points.ply", error) ? "This scan has no model yet. Process it first" : otherwise};
}

bool isTextured(const Scan& scan, const ExportOptions& options) { return options.textureEnabled && scan.hasTexturedModel(); }

/// The texture of a model that names it, as it goes along with the model.
Result<fs::path> textureBeside(const Scan& scan, const ExportTarget& target) {
    const fs::path texture = scan.url / picture;
    if (target.archived) return texture;
    auto bytes = MappedFile::open(texture);
    if (!bytes) return bytes.failure();
    if (auto written = writeFile(target.file("jpg"), bytes->text()); !written) return written.failure();
    return target.file("jpg");
}

/// Copies an OBJ file, whose materials come from `materials` then.
Result<void> copyObj(const fs::path& from, const fs::path& to, const std::string& materials, const Job& job) {
    auto source = MappedFile::open(from);
    if (!source) return source.failure();
    const std::string_view text = source->text();
    OutputFile file(to);
    size_t copied = 0;
    auto copyUntil = [&](size_t end) {
        constexpr size_t step = 64 << 20;
        while (copied < end && file.ok() && job.report(float(copied) / float(text.size()))) {
            const size_t count = std::min(step, end - copied);
            file.write(text.substr(copied, count));
            copied += count;
        }
    };
    for (size_t at = text.find("mtl"); at != text.npos; at = text.find("mtl", at)) {
        const size_t line = text.rfind('\n', at) + 1, word = text.find_first_not_of(" \t", line);
        at = std::min(text.find('\n', at), text.size() - 1) + 1;
        if (!text.substr(word).starts_with("mtllib")) continue;
        copyUntil(line);
        file.write("mtllib " + materials + "\n");
        copied = at;
    }
    copyUntil(text.size());
    if (job.cancelled()) return Failure::cancelled();
    return file.commit();
}

/// Copies a material library that then names another picture.
Result<void> copyMaterials(const fs::path& from, const fs::path& to, const std::string& texture) {
    auto text = readFile(from);
    if (!text) return text.failure();
    for (size_t at = 0; (at = text->find(picture, at)) != text->npos; at += texture.size()) text->replace(at, std::string_view(picture).size(), texture);
    return writeFile(to, *text);
}

Result<ExportedFiles> exportUSDZ(const Scan& scan, const ExportOptions& options, const ExportTarget& target, const Job& job) {
    const fs::path usdz = target.file("usdz");
    if (isTextured(scan, options)) return outcome(ModelUtils::exportTexturedUSDZ(scan.url / model, scan.url / picture, usdz, job), {usdz});
    const auto mesh = scan.meshURL();
    if (!mesh) return noModel(scan);
    return outcome(ModelUtils::exportUntexturedUSDZ(*mesh, usdz, job), {usdz});
}

Result<ExportedFiles> exportUSDC(const Scan& scan, const ExportOptions& options, const ExportTarget& target, const Job& job) {
    const fs::path usdc = target.file("usdc");
    if (isTextured(scan, options)) {
        auto texture = textureBeside(scan, target);
        if (!texture) return texture.failure();
        return outcome(ModelUtils::exportTexturedUSDC(scan.url / model, texture->filename(), usdc, job), {usdc, *texture});
    }
    const auto mesh = scan.meshURL();
    if (!mesh) return noModel(scan);
    return outcome(ModelUtils::exportUntexturedUSDC(*mesh, usdc, job), {usdc});
}

/// GLB or glTF, as the extension says.
Result<ExportedFiles> prepareModelForExport(const Scan& scan, const ExportOptions& options, const fs::path& output, const Job& job) {
    const auto mesh = scan.meshURL();
    if (!mesh) return noModel(scan);
    auto document = GLTFModel::initWithURL(*mesh, isTextured(scan, options));
    if (!document) return document.failure();
    if (job.cancelled()) return Failure::cancelled();
    return outcome(document->save(output), {output});
}
Result<ExportedFiles> exportGLB(const Scan& scan, const ExportOptions& options, const ExportTarget& target, const Job& job) {
    return prepareModelForExport(scan, options, target.file("glb"), job);
}
Result<ExportedFiles> exportGLTF(const Scan& scan, const ExportOptions& options, const ExportTarget& target, const Job& job) {
    return prepareModelForExport(scan, options, target.file("gltf"), job);
}

Result<ExportedFiles> exportFBX(const Scan& scan, const ExportOptions& options, const ExportTarget& target, const Job& job) {
    const auto mesh = scan.meshURL();
    if (!mesh) return noModel(scan);
    const fs::path output = target.file("fbx");
    return outcome(FBXExport(*mesh, output, isTextured(scan, options) ? scan.textureURL() : fs::path(), true, job), {output});
}

Result<ExportedFiles> exportSTL(const Scan& scan, const ExportOptions&, const ExportTarget& target, const Job& job) {
    const std::string trouble = "There was a problem exporting to STL";
    const auto mesh = scan.meshURL();
    if (!mesh) return Failure{trouble + ".\n" + noModel(scan, "No valid file found").reason};
    const fs::path output = target.file("stl");
    return outcome(convertObjToSTL(*mesh, output, job), {output}, trouble);
}

Result<ExportedFiles> exportDAE(const Scan& scan, const ExportOptions& options, const ExportTarget& target, const Job& job) {
    const std::string trouble = "There was a problem exporting to DAE";
    if (!options.textureEnabled) return Failure{"DAE files are always textured"};
    if (auto textured = scan.needTexture(); !textured) return textured.failure();
    auto text = readFile(resourcesFolder() / "dae_textured_template.xml");
    if (!text) return Failure{trouble + ": " + text.reason()};
    auto texture = textureBeside(scan, target);
    if (!texture) return texture.failure();
    const fs::path output = target.file("dae");
    return outcome(convertObjToDAE_textured(scan.url / model, output, net::encoded(texture->filename().string()), std::move(*text), job), {output, *texture}, trouble);
}

Result<ExportedFiles> exportOBJ(const Scan& scan, const ExportOptions& options, const ExportTarget& target, const Job& job) {
    const auto source = scan.meshURL();
    if (!source) return noModel(scan);
    if (isTextured(scan, options)) {
        if (!(ReadObjInfo(source->c_str()) >> 32)) return Failure{"\"" + source->string() + "\" has no faces"};
        if (target.archived) return ExportedFiles{scan.url / model, scan.url / picture, scan.url / library};
        auto texture = textureBeside(scan, target);
        if (!texture) return texture.failure();
        const ExportedFiles files{target.file("obj"), *texture, target.file("mtl")};
        auto copied = copyMaterials(scan.url / library, files[2], texture->filename());
        return outcome(copied ? copyObj(scan.url / model, files[0], files[2].filename(), job) : copied, files);
    }
    const auto shape = readModel(*source);
    if (!shape) return shape.failure();
    const fs::path output = target.archived ? target.folder / source->filename() : target.file("obj");
    return outcome(writeObj(output, *shape, {.head = "# " + std::string(productAddress) + "\n"}, job), {output});
}

Result<ExportedFiles> exportFolder(const Scan& scan, const ExportOptions&, const ExportTarget&, const Job&) { return ExportedFiles{scan.url}; }

template <ExportType type>
Result<ExportedFiles> exportPointCloud(const Scan& scan, const ExportOptions& options, const ExportTarget& target, const Job& job) {
    if (type == ExportType::POINTCLOUD_LAS_GEO && !scan.location())
        return Failure{"This feature requires GPS information.\nEnable GPS tagging from the settings view"};
    const auto mesh = scan.meshURL();
    if (!mesh) return noModel(scan);
    const fs::path output = target.file(exportFormat(type).extension);
    PointCloudExportOptions flags{type == ExportType::POINTCLOUD_XYZRGB, type == ExportType::POINTCLOUD_XYZRGB_SPACES,
                                  type == ExportType::POINTCLOUD_LAS_GEO};
    if (flags.geoReferenced) flags.transform = scan.shownFromCaptured().inverse();
    return outcome(convert_mesh_to_cloud(*mesh, scan.textureURL(), output, voxelSize(options.density), flags, job), {output});
}

using enum ExportType;
constexpr ExportFormat formats[] = {
    {USDZ, "USDZ", "Share in AR with iMessage", "usdz", "usdz", false, exportUSDZ},
    {OBJ, "OBJ", "Larger file size but well supported", "obj", "obj", false, exportOBJ},
    {GLTF, "GLTF", "Share in AR for Android devices", "gltf", "gltf", false, exportGLTF},
    {GLB, "GLB", "GLTF in a single binary file", "glb", "glb", false, exportGLB},
    {STL, "STL", "Without texture, for 3D printing", "stl", "stl", false, exportSTL},
    {FOLDER, "All Data", "Includes captured images", "", "folder", false, exportFolder},
    {DAE, "DAE", "Compatible with SketchUp", "dae", "dae", false, exportDAE},
    {FBX, "FBX", "FBX", "fbx", "fbx", false, exportFBX},
    {USDC, "USDC", "USD layer beside its texture", "usdc", "usdc", false, exportUSDC},
    {POINTCLOUD_XYZRGB, "XYZ color", "x,y,z,r,g,b, color 0-255 (CloudCompare)", "xyz", "xyzrgb", true, exportPointCloud<POINTCLOUD_XYZRGB>},
    {POINTCLOUD_PLY, "PLY", "PLY with color 0-255", "ply", "ply", true, exportPointCloud<POINTCLOUD_PLY>},
    {POINTCLOUD_PTS, "PTS", "ASCII format: x,y,z,I,r,g,b (UE4)", "pts", "pts", true, exportPointCloud<POINTCLOUD_PTS>},
    {POINTCLOUD_LAS, "LAS", "LAS in meters with color", "las", "las", true, exportPointCloud<POINTCLOUD_LAS>},
    {POINTCLOUD_LAS_GEO, "LAS Geo-Referenced", "Longitude, latitude, altitude (EPSG:4326)", "las", "las geo", true, exportPointCloud<POINTCLOUD_LAS_GEO>},
    {POINTCLOUD_E57, "E57", "E57 in meters with color", "e57", "e57", true, exportPointCloud<POINTCLOUD_E57>},
    {POINTCLOUD_PCD, "PCD", "PCD color as packed float", "pcd", "pcd", true, exportPointCloud<POINTCLOUD_PCD>},
    {POINTCLOUD_XYZ, "XYZ no color", "XYZ comma separated x,y,z", "xyz", "xyz", true, exportPointCloud<POINTCLOUD_XYZ>},
    {POINTCLOUD_XYZRGB_SPACES, "XYZ color, space delimited", "x y z r g b, color 0-255", "xyz", "xyzrgb spaces", true, exportPointCloud<POINTCLOUD_XYZRGB_SPACES>},
};
}

std::string ExportFormat::name() const {
    std::string name = event;
    std::replace(name.begin(), name.end(), ' ', '-');
    return name;
}

std::span<const ExportFormat> exportFormats() { return formats; }

const ExportFormat& exportFormat(ExportType type) {
    auto found = std::find_if(std::begin(formats), std::end(formats), [&](const ExportFormat& format) { return format.type == type; });
    assert(found != std::end(formats));
    return *found;
}

std::string analyticsName(ExportType type) {
    switch (type) {
        case SKETCHFAB: return "sketchfab";
        case P3DIN: return AppSettings::p3dinDisplayName.get();
        case ORVALISSERVICE: return "Scan Server";
        case POINTCLOUDS: return "pointclouds";
        default: return exportFormat(type).event;
    }
}

std::optional<ExportType> exportType(std::string_view name) {
    for (const ExportFormat& format : formats) if (format.event == name) return format.type;
    for (const ExportType type : {SKETCHFAB, P3DIN, ORVALISSERVICE, POINTCLOUDS}) if (analyticsName(type) == name) return type;
    return {};
}
