/*
 * Renders and stores an artificial scan whose geometry and colours are given by formulas.
 * Photographs and depth images are ray cast against the same boxes that the mesh is cut from, so
 * they agree with it without depending on its resolution. A camera supplies both its pose and its
 * intrinsics to the ray casting, and the save functions write the results to a folder. The pole
 * appears only in images that ask for it, never in the mesh.
 */
#include "tests/support/PaintedRoom.h"

#include "core/base/OutputFile.h"
#include "core/base/Parallel.h"

#include <Eigen/Geometry>
#include <cmath>
#include <nlohmann/json.hpp>

namespace painted_room {
namespace {
using Eigen::Vector3f;
const Eigen::AlignedBox3f room(Vector3f(-2, 0, -2), Vector3f(2, 2.5f, 2)), block(Vector3f(-0.4f, 0, -0.3f), Vector3f(0.4f, 0.8f, 0.3f));
// It stands 27 cm clear of the wall at x = 2, and half a metre above the floor.
const Eigen::AlignedBox3f pole(Vector3f(1.7f, 0.5f, -0.015f), Vector3f(1.73f, 2, 0.015f));

// Distance along the ray to where it enters or leaves the box; infinite when it misses.
float hit(const Eigen::AlignedBox3f& box, const Eigen::Vector3f& from, const Eigen::Vector3f& ray, bool inside) {
    // The ray is inside the box between the last entry and the first exit over the three pairs of
    // planes. The results count lengths of `ray`, so they are metres only if its length is 1. A
    // ray parallel to a pair of planes divides by zero; from between them this gives minus and
    // plus infinity, which limit nothing.
    Eigen::Array3f a = (box.min() - from).array() / ray.array(), b = (box.max() - from).array() / ray.array();
    float in = a.min(b).maxCoeff(), out = a.max(b).minCoeff();
    if (inside) return out;
    return in <= out && in > 0 ? in : INFINITY;
}

// Appends one side as a grid with vertices of its own, so neighbouring sides share positions but
// no indices. `facesOut` is false for the room, which is seen from inside.
void addSide(SimpleObjMesh& mesh, const Eigen::AlignedBox3f& box, int axis, bool high, bool facesOut, float step) {
    int u = (axis + 1) % 3, v = (axis + 2) % 3;
    auto size = box.sizes();
    // Rounded to whole cells, at least one: 4 m at a step of 0.3 gives 13 columns of 0.308 m.
    int columns = std::max(1, int(std::lround(size[u] / step))), rows = std::max(1, int(std::lround(size[v] / step)));
    auto first = uint32_t(mesh.numVertices());
    for (int r = 0; r <= rows; ++r)
        for (int c = 0; c <= columns; ++c) {
            Eigen::Vector3f p;
            p[axis] = high ? box.max()[axis] : box.min()[axis];
            p[u] = box.min()[u] + size[u] * float(c) / float(columns), p[v] = box.min()[v] + size[v] * float(r) / float(rows);
            mesh.positions.insert(mesh.positions.end(), p.data(), p.data() + 3);
        }
    for (int r = 0; r < rows; ++r)
        for (int c = 0; c < columns; ++c) {
            uint32_t a = first + uint32_t(r * (columns + 1) + c), b = a + 1, d = a + uint32_t(columns) + 1, e = d + 1;
            // u × v points along the axis.
            if (high == facesOut) mesh.indices.insert(mesh.indices.end(), {a, b, e, a, e, d});
            else mesh.indices.insert(mesh.indices.end(), {a, e, b, a, d, e});
        }
}
}

Eigen::Vector3f colourAt(const Eigen::Vector3f& p) {
    // Fine detail that repeats about every 31 cm along an axis. With it the channels stay within
    // 130 ± 85, so 45 to 215, and nothing is cut off at an exposure of 1.
    float fine = 15 * std::sin(20 * p.x()) * std::sin(20 * p.y() + 1) * std::sin(20 * p.z() + 2);
    return {130 + 70 * std::sin(1.5f * p.x() + p.y()) + fine, 130 + 70 * std::sin(1.3f * p.z() - p.x()) + fine,
            130 + 70 * std::sin(2 * p.y() + p.z()) + fine};
}

SimpleObjMesh mesh(float step) {
    SimpleObjMesh mesh;
    for (int axis = 0; axis < 3; ++axis)
        for (bool high : {false, true}) {
            addSide(mesh, room, axis, high, false, step);
            // The block's underside is left out because it lies on the floor.
            if (axis != 1 || high) addSide(mesh, block, axis, high, true, step);
        }
    return mesh;
}

Camera2 cameraAt(float turn, int width, int height) {
    float angle = turn * 2 * float(M_PI);
    // The circle of 1.5 m keeps the eye between the block and the walls, which `hit` needs when it
    // takes the room from inside.
    Eigen::Vector3f eye(1.5f * std::cos(angle), 1.5f, 1.5f * std::sin(angle));
    // The target lies beyond the centre, opposite the eye. Its height swings between 0.2 and 1.6 m
    // three times per turn, so that floor and upper walls come into view too.
    Eigen::Vector3f target(-0.5f * std::cos(angle), 0.9f + 0.7f * std::sin(3 * angle), -0.5f * std::sin(angle));
    Eigen::Vector3f back = (eye - target).normalized(), right = Eigen::Vector3f::UnitY().cross(back).normalized();
    Camera2 camera;
    // The columns are right, up and back: this pose looks along its negative z axis. The ray
    // casting uses `imagePose` instead, where the view goes along positive z and y points down the
    // image.
    camera.arkitPose.topLeftCorner<3, 3>() << right, back.cross(right), back;
    camera.arkitPose.topRightCorner<3, 1>() = eye;
    camera.imagePose = flipCameraAxes(camera.arkitPose);
    camera.position = eye;
    float focal = 0.75f * float(width);
    // Whole numbers are the centres of pixels, so the middle of 640 columns is 319.5.
    camera.intrinsics << focal, 0, float(width - 1) / 2, 0, focal, float(height - 1) / 2, 0, 0, 1;
    camera.setImageSize(uint32_t(width), uint32_t(height));
    return camera;
}

Pixels8 photograph(const Camera2& camera, float exposure, bool withPole) {
    Pixels8 image(int(camera.imageWidth), int(camera.imageHeight), 3);
    // These rays have a length of 1 along the viewing axis, not in total. The distance from `hit`
    // must therefore be multiplied by the unnormalized ray to reach the surface point.
    Eigen::Matrix3f rays = camera.imagePose.topLeftCorner<3, 3>() * camera.intrinsics.inverse();
    parallelFor(size_t(image.height), [&](size_t y) {
        for (int x = 0; x < image.width; ++x) {
            Eigen::Vector3f ray = rays * Eigen::Vector3f(float(x), float(y), 1);
            float distance = std::min(hit(room, camera.position, ray, true), hit(block, camera.position, ray, false));
            Eigen::Vector3f colour = colourAt(camera.position + distance * ray) * exposure;
            // A miss is infinite and so never counts as nearer.
            if (withPole && hit(pole, camera.position, ray, false) < distance) colour.setZero();
            // Adding a half rounds to the nearest level. The clamp has to come before the cast, as
            // a high exposure exceeds 255.
            for (int c = 0; c < 3; ++c) image.at(x, int(y), c) = uint8_t(std::clamp(colour[c] + 0.5f, 0.f, 255.f));
        }
    }, 16);
    return image;
}

Pixels16 depth(const Camera2& camera, int width, int height, bool withPole) {
    Pixels16 image(width, height);
    const Eigen::Matrix3f rays = camera.imagePose.topLeftCorner<3, 3>() * camera.intrinsics.inverse();
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            // The rays' length along the viewing axis is 1.
            const Vector3f ray = rays * Vector3f(float(x) * float(camera.imageWidth) / float(width), float(y) * float(camera.imageHeight) / float(height), 1);
            float distance = std::min(hit(room, camera.position, ray, true), hit(block, camera.position, ray, false));
            if (withPole) distance = std::min(distance, hit(pole, camera.position, ray, false));
            // Fractions of a millimetre are dropped: 2.3456 m becomes 2345. The room's diagonal of
            // about 6.2 m fits well into 16 bits.
            image.at(x, y) = uint16_t(1000 * distance);
        }
    return image;
}

void saveFrame(const std::filesystem::path& folder, int index, const Camera2& camera, const Pixels8& image, const Pixels16& depth) {
    // Lists the numbers row by row, whereas Eigen stores matrices by column unless told otherwise.
    auto rows = [](const auto& matrix) {
        std::vector<float> numbers;
        for (int r = 0; r < matrix.rows(); ++r)
            for (int c = 0; c < matrix.cols(); ++c) numbers.push_back(matrix(r, c));
        return numbers;
    };
    char name[32];
    std::snprintf(name, sizeof name, "frame_%05d", index);
    nlohmann::json record{{"frame_index", index}, {"time", index}, {"cameraPoseARFrame", rows(camera.arkitPose)},
                          {"intrinsics", rows(camera.intrinsics)}, {"projectionMatrix", rows(camera.projection)},
                          {"motionQuality", camera.motionQuality}};
    (void)writeFile(folder / (std::string(name) + ".json"), record.dump());
    (void)writeJpeg(folder / (std::string(name) + ".jpg"), image, 95);
    // Cutting off "frame" keeps the underscore and the number: frame 7 gives "depth_00007.png".
    if (!depth.empty()) (void)writePng(folder / ("depth" + std::string(name).substr(5) + ".png"), depth);
}

void saveMesh(const std::filesystem::path& folder, const SimpleObjMesh& mesh) {
    std::string text;
    char line[96];
    for (size_t v = 0; v < mesh.positions.size(); v += 3)
        text.append(line, size_t(std::snprintf(line, sizeof line, "v %.5f %.5f %.5f\n", mesh.positions[v], mesh.positions[v + 1], mesh.positions[v + 2])));
    // OBJ counts vertices from 1, the mesh from 0.
    for (size_t i = 0; i < mesh.indices.size(); i += 3)
        text.append(line, size_t(std::snprintf(line, sizeof line, "f %u %u %u\n", mesh.indices[i] + 1, mesh.indices[i + 1] + 1, mesh.indices[i + 2] + 1)));
    (void)writeFile(folder / "export.obj", text);
}

}
