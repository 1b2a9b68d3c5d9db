#include "core/exporters/Las.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/base/TextLines.h"
#include "core/exporters/ByteText.h"
#include "core/geometry/GpsAlignment.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <limits>

namespace {
using Point = Eigen::Vector3d;

/// How coordinates become the 32-bit integers of the file.
struct Grid {
    Point scale, offset;
    Point multiples(const Point& point) const {
        return (point - offset).cwiseQuotient(scale).unaryExpr([](double value) { return std::round(value); });
    }
};
bool fits(const Point& multiples) { return multiples.cwiseAbs().maxCoeff() <= std::numeric_limits<int32_t>::max(); }

std::string padded(std::string text, size_t size) {
    text.resize(size);
    return text;
}

std::string record(const char* user, uint16_t id, const char* description, const std::string& content) {
    std::string bytes;
    appendBytes(bytes, uint16_t(0));
    bytes += padded(user, 16);
    appendBytes(bytes, id, uint16_t(content.size()));
    return bytes + padded(description, 32) + content;
}

/// What tells readers that coordinates are degrees on WGS 84.
std::string wgs84Records() {
    std::string keys, doubles;
    for (int key : {1, 1, 0, 7,  1024, 0, 1, 2,  1025, 0, 1, 1,  2048, 0, 1, 4326,  2049, 34737, 7, 0,  2054, 0, 1, 9102,  2057, 34736, 1, 1,
                    2059, 34736, 1, 0})
        appendBytes(keys, uint16_t(key));
    appendBytes(doubles, 298.257223563, 6378137.0);
    constexpr char wellKnownText[] =
        R"(GEOGCS["WGS 84",DATUM["WGS_1984",SPHEROID["WGS 84",6378137,298.257223563,AUTHORITY["EPSG","7030"]],AUTHORITY["EPSG","6326"]],)"
        R"(PRIMEM["Greenwich",0,AUTHORITY["EPSG","8901"]],UNIT["degree",0.0174532925199433,AUTHORITY["EPSG","9122"]],)"
        R"(AXIS["Latitude",NORTH],AXIS["Longitude",EAST],AUTHORITY["EPSG","4326"]])";
    static_assert(sizeof wellKnownText == 303);
    return record("LASF_Projection", 34735, "GeoTIFF GeoKeyDirectoryTag", keys) +
           record("LASF_Projection", 34736, "GeoTIFF GeoDoubleParamsTag", doubles) +
           record("LASF_Projection", 34737, "GeoTIFF GeoAsciiParamsTag", std::string("WGS 84|", 8)) +
           record("liblas", 2112, "OGR variant of OpenGIS WKT SRS", {wellKnownText, sizeof wellKnownText});
}

std::string header(const Grid& grid, const Point& low, const Point& high, uint32_t count, const std::string& records, uint32_t recordCount) {
    const std::time_t now = std::time(nullptr);
    std::tm date{};
    gmtime_r(&now, &date);
    std::string bytes = "LASF" + std::string(20, '\0');
    appendBytes(bytes, uint8_t(1), uint8_t(2));
    bytes += padded("libLAS", 32) + padded("libLAS 1.8.2", 32);
    appendBytes(bytes, uint16_t(date.tm_yday + 1), uint16_t(date.tm_year + 1900), uint16_t(227), uint32_t(227 + records.size()), recordCount,
                uint8_t(3), uint16_t(34), count);
    bytes.append(20, '\0');  // counts by return: no point says which return it is
    for (const Point& v : {grid.scale, grid.offset}) appendBytes(bytes, v.x(), v.y(), v.z());
    for (int axis = 0; axis < 3; ++axis) appendBytes(bytes, high[axis], low[axis]);
    return bytes;
}

/// `pointAt(i)` gives the coordinates of the cloud's point i.
template <class PointAt>
Result<void> write(const std::filesystem::path& path, const ColorCloud& cloud, const Grid& grid, const std::string& records, uint32_t recordCount,
                   PointAt pointAt) {
    struct Summary { Point low, high; uint32_t count = 0; };
    constexpr size_t grain = 65536;
    if (cloud.size() > std::numeric_limits<uint32_t>::max()) return Failure{"The cloud has too many points for LAS"};
    std::vector<Summary> summaries((cloud.size() + grain - 1) / grain);
    parallelFor(summaries.size(), [&](size_t block) {
        Summary& sum = summaries[block];
        for (size_t i = block * grain; i < std::min(cloud.size(), (block + 1) * grain); ++i) {
            const Point stored = grid.multiples(pointAt(i));
            if (!fits(stored)) continue;
            sum.low = sum.count ? sum.low.cwiseMin(stored) : stored, sum.high = sum.count ? sum.high.cwiseMax(stored) : stored;
            ++sum.count;
        }
    });
    Summary all;
    for (const Summary& sum : summaries) {
        if (!sum.count) continue;
        all.low = all.count ? all.low.cwiseMin(sum.low) : sum.low, all.high = all.count ? all.high.cwiseMax(sum.high) : sum.high;
        all.count += sum.count;
    }
    if (!all.count) return Failure{"There are no points to write"};
    if (all.count < cloud.size()) logFormat("[las] %zu points lie too far away", cloud.size() - all.count);

    const Point low = all.low.cwiseProduct(grid.scale) + grid.offset, high = all.high.cwiseProduct(grid.scale) + grid.offset;
    OutputFile file(path);
    file.write(header(grid, low, high, all.count, records, recordCount) + records);
    writeLines(file, cloud.size(), [&](std::string& bytes, size_t begin, size_t end) {
        for (size_t i = begin; i < end; ++i) {
            const Point stored = grid.multiples(pointAt(i));
            if (!fits(stored)) continue;
            char point[34] = {};
            for (int axis = 0; axis < 3; ++axis) {
                const auto value = int32_t(stored[axis]);
                const auto color = uint16_t(cloud[i].color[axis] / 255.0 * 65534);
                std::memcpy(point + 4 * axis, &value, 4);
                std::memcpy(point + 28 + 2 * axis, &color, 2);
            }
            bytes.append(point, sizeof point);
        }
    });
    return file.commit();
}

Point positionOf(const ColorPoint& point) { return Eigen::Vector3f::Map(point.position).cast<double>(); }
}

Result<void> writeLas(const std::filesystem::path& path, const ColorCloud& cloud) {
    return write(path, cloud, {Point::Constant(0.00001), Point::Zero()}, "", 0, [&](size_t i) { return positionOf(cloud[i]); });
}

Result<void> writeGeoLas(const std::filesystem::path& path, const ColorCloud& cloud, const std::filesystem::path& scanFolder) {
    if (cloud.empty()) return Failure{"There are no points to write"};
    auto reference = compute_las_geo_reference(scanFolder);
    if (!reference) return reference.failure();
    std::vector<Point> points(cloud.size());
    parallelFor(points.size(), [&](size_t i) {
        const GeodeticPosition position = reference->locate(positionOf(cloud[i]));
        points[i] = {position.longitude, position.latitude, position.height};
    }, 1024);
    const Grid grid{{0.0000001, 0.0000001, 0.0001}, {points[0].x(), points[0].y(), 0}};
    return write(path, cloud, grid, wgs84Records(), 4, [&](size_t i) { return points[i]; });
}
