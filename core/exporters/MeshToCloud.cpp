#include "core/exporters/MeshToCloud.h"

#include "core/base/Log.h"
#include "core/base/NumberText.h"
#include "core/base/Parallel.h"
#include "core/base/Pixels.h"
#include "core/base/TextLines.h"
#include "core/exporters/Las.h"
#include "core/exporters/Model.h"
#include "core/exporters/e57/E57.h"
#include "core/geometry/PlyText.h"
#include "core/geometry/SimpleMesh.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <cstring>
#include <unistd.h>
#include <utility>

namespace fs = std::filesystem;
using Eigen::Vector2f, Eigen::Vector3f;

namespace {
/// Random numbers of their own for each triangle, so that the cloud doesn't depend on the number of threads.
class Random {
public:
    explicit Random(size_t face) : state_(face * 0x9E3779B97F4A7C15) {}
    float next() {  // [0, 1)
        uint64_t bits = state_ += 0x9E3779B97F4A7C15;
        bits = (bits ^ bits >> 30) * 0xBF58476D1CE4E5B9;
        bits = (bits ^ bits >> 27) * 0x94D049BB133111EB;
        return float((bits ^ bits >> 31) >> 40) * 0x1p-24f;
    }

private:
    uint64_t state_;
};

constexpr double bytesPerPoint = 2 * sizeof(ColorPoint) + 16;  // while a cloud is thinned

class Sampler {
public:
    Sampler(const SimpleObjMesh& mesh, const Pixels8& image, float voxelSize) : mesh_(mesh), image_(image), voxelSize_(voxelSize) {}

    /// One point for every cube that the surface passes. Thins in between, since a mesh may have far more faces than the cloud points.
    Result<ColorCloud> sample(const Job& job) const {
        std::vector<double> counts(mesh_.numFaces());
        parallelFor(counts.size(), [&](size_t face) { counts[face] = count(face); }, 4096);
        double surface = 0;
        for (size_t face = 0; face < counts.size(); ++face) surface += counts[face] > 1 ? counts[face] : 0;
        const double memory = double(sysconf(_SC_PHYS_PAGES)) * double(sysconf(_SC_PAGE_SIZE));
        if (!(surface < 4e9 && surface * bytesPerPoint < memory)) return Failure{"The model is too large for so dense a cloud"};

        constexpr size_t batch = 4 << 20;
        ColorCloud cloud;
        size_t thinAt = batch;
        std::vector<size_t> starts;
        for (size_t begin = 0; begin < counts.size();) {
            size_t size = cloud.size(), end = begin;
            starts.clear();
            for (; end < counts.size() && size - cloud.size() < batch; ++end) starts.push_back(std::exchange(size, size + size_t(counts[end])));
            cloud.resize(size);
            parallelFor(starts.size(), [&](size_t i) {
                fill(begin + i, cloud.data() + starts[i], cloud.data() + (i + 1 < starts.size() ? starts[i + 1] : size));
            }, 1024);
            begin = end;
            if (!job.report(float(begin) / float(counts.size()))) return Failure::cancelled();
            if (size > thinAt && begin < counts.size()) {
                cloud = thinned(cloud, voxelSize_);
                thinAt = std::max(batch, 2 * cloud.size());
            }
        }
        return thinned(cloud, voxelSize_);
    }

private:
    Vector3f corner(size_t face, size_t i) const { return Vector3f::Map(&mesh_.positions[3 * size_t(mesh_.indices[3 * face + i])]); }
    Vector3f cross(size_t face) const { return (corner(face, 1) - corner(face, 0)).cross(corner(face, 2) - corner(face, 0)); }
    double count(size_t face) const { return std::max(1.0, std::round(double(cross(face).norm()) / 2 / (double(voxelSize_) * voxelSize_))); }

    void fill(size_t face, ColorPoint* begin, ColorPoint* end) const {
        const Vector3f corners[] = {corner(face, 0), corner(face, 1), corner(face, 2)}, normal = cross(face).normalized();
        Vector2f texcoords[3];
        for (size_t i = 0; i < 3 && !image_.empty(); ++i) texcoords[i] = Vector2f::Map(&mesh_.texcoords[2 * size_t(mesh_.indices[3 * face + i])]);
        Random random(face);
        for (ColorPoint* point = begin; point != end; ++point) {
            const float s = std::sqrt(random.next()), r = random.next();
            const float weights[] = {1 - s, s * (1 - r), s * r};
            Vector3f::Map(point->position) = weights[0] * corners[0] + weights[1] * corners[1] + weights[2] * corners[2];
            Vector3f::Map(point->normal) = normal;
            if (image_.empty()) continue;
            const Vector2f place = weights[0] * texcoords[0] + weights[1] * texcoords[1] + weights[2] * texcoords[2];
            auto pixel = [](float part, int size) {
                const float at = std::round(part * float(size));
                return at > 0 ? int(std::min(at, float(size - 1))) : 0;
            };
            std::memcpy(point->color, image_.row(pixel(1 - place.y(), image_.height)) + 3 * pixel(place.x(), image_.width), 3);
        }
    }

    const SimpleObjMesh& mesh_;
    const Pixels8& image_;
    float voxelSize_;
};

void appendPosition(std::string& text, const ColorPoint& point, char separator) {
    for (int axis = 0; axis < 3; ++axis) {
        if (axis) text += separator;
        appendFixed(text, point.position[axis], 4);
    }
}
void appendColor(std::string& text, const ColorPoint& point, char separator) {
    for (int channel = 0; channel < 3; ++channel) text += separator, appendNumber(text, (long long)(point.color[channel]));
}

template <class Append>
Result<void> writePoints(const fs::path& path, const std::string& head, const ColorCloud& cloud, Append append) {
    OutputFile file(path);
    file.write(head);
    writeLines(file, cloud.size(), [&](std::string& text, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) append(text, cloud[i]), text += '\n';
    });
    return file.commit();
}

Result<void> write_xyz(const fs::path& path, const ColorCloud& cloud, PointCloudExportOptions options) {
    const bool spaces = options.colorsSpaceSeparated && !options.colorsCommaSeparated, colors = spaces || options.colorsCommaSeparated;
    const char separator = spaces ? ' ' : ',';
    return writePoints(path, "", cloud, [=](std::string& text, const ColorPoint& point) {
        appendPosition(text, point, separator);
        if (colors) appendColor(text, point, separator);
    });
}

Result<void> write_pts(const fs::path& path, const ColorCloud& cloud) {
    return writePoints(path, std::to_string(cloud.size()) + "\n", cloud, [](std::string& text, const ColorPoint& point) {
        appendPosition(text, point, ' ');
        text += " 0";  // intensity
        appendColor(text, point, ' ');
    });
}

void appendVector(std::string& text, const float* vector) {
    for (int axis = 0; axis < 3; ++axis) appendGeneral(text, vector[axis], 8), text += ' ';
}

Result<void> write_ply(const fs::path& path, const ColorCloud& cloud) {
    return writePlyText(path, cloud.size(), [&](std::string& text, size_t i) {
        appendVector(text, cloud[i].position);
        for (uint8_t channel : cloud[i].color) appendNumber(text, (long long)(channel)), text += ' ';
        appendVector(text, cloud[i].normal);
        text += "0\n";
    });
}

Result<void> write_pcd(const fs::path& path, const ColorCloud& cloud) {
    const std::string count = std::to_string(cloud.size());
    return writePoints(path, "# .PCD v0.7 - Point Cloud Data file format\nVERSION 0.7\nFIELDS x y z rgb normal_x normal_y normal_z curvature\n"
                             "SIZE 4 4 4 4 4 4 4 4\nTYPE F F F F F F F F\nCOUNT 1 1 1 1 1 1 1 1\nWIDTH " + count +
                             "\nHEIGHT 1\nVIEWPOINT 0 0 0 1 0 0 0\nPOINTS " + count + "\nDATA ascii\n",
                       cloud, [](std::string& text, const ColorPoint& point) {
        appendVector(text, point.position);
        const uint32_t bits = uint32_t(point.color[0]) << 16 | uint32_t(point.color[1]) << 8 | point.color[2];
        float packed;  // the format's way to hold a colour
        std::memcpy(&packed, &bits, 4);
        appendNumber(text, packed), text += ' ';
        appendVector(text, point.normal);
        text += '0';
    });
}
}

Result<void> saveCloud(const ColorCloud& cloud, const fs::path& output, PointCloudExportOptions options, const fs::path& scanFolder) {
    const std::string extension = output.extension();
    if (extension == ".xyz") return write_xyz(output, cloud, options);
    if (extension == ".pts") return write_pts(output, cloud);
    if (cloud.empty()) return Failure{"There are no points to write"};
    if (extension == ".ply") return write_ply(output, cloud);
    if (extension == ".pcd") return write_pcd(output, cloud);
    if (extension == ".e57") return saveE57File(output, cloud, 0.00001f);
    if (extension == ".las") return options.geoReferenced ? writeGeoLas(output, cloud, scanFolder) : writeLas(output, cloud);
    return Failure{"\"" + extension + "\" is not a format of point clouds"};
}

Result<void> convert_mesh_to_cloud(const fs::path& obj, const fs::path& texture, const fs::path& output, float voxelSize,
                                   PointCloudExportOptions options, const Job& job) {
    if (!(voxelSize > 0)) return Failure{"The distance of points must be positive"};
    auto content = readModel(obj, {.texcoords = true});
    if (!content) return content.failure();
    SimpleMesh placed{{}, std::move(content->mesh)};
    if (!options.transform.isIdentity()) placed.applyTransform(options.transform);
    const SimpleObjMesh& mesh = placed.mesh;
    Pixels8 image;
    std::error_code error;
    if (mesh.isTextured() && fs::exists(texture, error)) {
        auto read = readImage(texture, 3, 1, limits::texturePixels);
        if (!read) return read.failure();
        image = std::move(*read);
    }
    if (!job.report(0.3f)) return Failure::cancelled();
    auto cloud = Sampler(mesh, image, voxelSize).sample(job.part(0.3f, 0.7f));
    if (!cloud) return cloud.failure();
    logFormat(" >> Filtered cloud has %zu points ", cloud->size());
    if (!job.report(0.7f)) return Failure::cancelled();
    return saveCloud(*cloud, output, options, obj.parent_path());
}
