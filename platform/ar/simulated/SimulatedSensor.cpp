/*
 * Renders what a hand-held device's camera and depth sensor would record in a SimulatedScene, by
 * tracing tiles of 64 rays and adding the flaws of real hardware. For a colour image the scene
 * paints the points the rays meet, and the linear light then goes through falloff and gain,
 * display curve, noise and rounding, in that order. Depth shares the pinhole but keeps the ray
 * lengths, grades them by confidence and then distorts them. Drift and noise follow from frame
 * number, seed and pixel alone, so the same call gives the same result whichever thread does the
 * work.
 */
#include "platform/ar/simulated/SimulatedSensor.h"

#include "core/base/Parallel.h"
#include "core/geometry/PoseFiles.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace ar {
namespace {
using Eigen::Vector3f;
constexpr int lanes = SimulatedScene::Rays::count;
// tile * tile has to equal lanes: lane i is column i % 8 and row i / 8 of a tile, so lane 19 is
// column 3, row 2.
constexpr int tile = 8;

uint32_t scrambled(uint32_t h) {
    h ^= h >> 16, h *= 0x7feb352du, h ^= h >> 15, h *= 0x846ca68bu, h ^= h >> 16;
    return h;
}
// Nearly normal, deviation 1, the same for the same three numbers.
float gauss(uint32_t seed, uint32_t frame, uint32_t pixel) {
    // The sum of four even bytes has mean 4 * 127.5 = 510 and deviation 147.8, which the last line
    // takes out. Results therefore stay within about 3.45 either way.
    uint32_t h = scrambled(seed * 0x9e3779b9u ^ scrambled(frame * 0x85ebca6bu ^ pixel));
    return (float(h & 255) + float(h >> 8 & 255) + float(h >> 16 & 255) + float(h >> 24) - 510) * (1 / 147.8f);
}

// Light to stored value; the table's steps are even in the square root, as the eye's are.
constexpr int tableSize = 4096;
// Linear light above this is clipped. Light 1 falls on entry sqrt(1 / 4) * 4096 = 2048, and the
// one entry beyond tableSize catches light of 4 and more.
constexpr float brightest = 4;
const std::array<float, tableSize + 1>& displayTable() {
    static const auto table = [] {
        std::array<float, tableSize + 1> made;
        for (int i = 0; i <= tableSize; ++i) made[size_t(i)] = 255 * displayed(brightest * float(i) * float(i) / (float(tableSize) * tableSize));
        return made;
    }();
    return table;
}

struct Pinhole {
    Eigen::Matrix3f worldFromImage;   ///< direction (x right, y down, z forward) to world
    Vector3f position;
    float focal, cx, cy;
    Pinhole(const Eigen::Matrix4f& pose, const Eigen::Matrix3f& k)
        : worldFromImage(pose.topLeftCorner<3, 3>()), position(pose.block<3, 1>(0, 3)), focal(k(0, 0)), cx(k(0, 2)), cy(k(1, 2)) {
        // AR cameras have y up and look along -z, while image directions have y down and z
        // forward, so both columns change sign.
        worldFromImage.col(1) *= -1, worldFromImage.col(2) *= -1;
    }
    // Whole numbers of u and v are pixel centres, as in intrinsics(). The direction is made unit
    // length because Rays asks for it and its distances are metres along the ray.
    void aim(SimulatedScene::Rays& rays, int i, float u, float v) const {
        Vector3f d = worldFromImage * Vector3f((u - cx) / focal, (v - cy) / focal, 1);
        d /= d.norm();
        rays.x[i] = d.x(), rays.y[i] = d.y(), rays.z[i] = d.z();
    }
    // At x = 0.75, y = 0 this is 1 / sqrt(1.5625) = 0.8: a surface 5 m along the ray has depth 4
    // m.
    float perDistance(float u, float v) const {   // depth along the axis for each metre along the ray
        float x = (u - cx) / focal, y = (v - cy) / focal;
        return 1 / std::sqrt(x * x + y * y + 1);
    }
};

void toSpots(const Vector3f& origin, const SimulatedScene::Rays& rays, float pixelAngle, SimulatedScene::Spots& spots) {
    for (int i = 0; i < lanes; ++i) {
        spots.x[i] = origin.x() + rays.x[i] * rays.distance[i];
        spots.y[i] = origin.y() + rays.y[i] * rays.distance[i];
        spots.z[i] = origin.z() + rays.z[i] * rays.distance[i];
        // A pixel spans about 1 / focal radians, so its width on the surface grows with distance;
        // paint() leaves out finer detail by it.
        spots.width[i] = rays.distance[i] * pixelAngle;
        spots.solid[i] = rays.solid[i];
    }
}
}

SimulatedSensor::SimulatedSensor(std::shared_ptr<const SimulatedScene> scene, Options options)
    : scene_(std::move(scene)), options_(options) {}

Eigen::Matrix3f SimulatedSensor::intrinsics() const {
    // Slightly off the middle, as in every real camera.
    const float scale = float(options_.width) / 1920;
    // The numbers hold for 1920 x 1440 and scale with the width. The halves keep pixel centres at
    // whole numbers: at 960 x 720, cx is 963.7 * 0.5 - 0.5 = 481.35. Another aspect ratio crops or
    // extends top and bottom equally, so 1920 x 1080 lowers cy by 180.
    Eigen::Matrix3f k = Eigen::Matrix3f::Identity();
    k(0, 0) = k(1, 1) = 1446 * scale;
    k(0, 2) = (963.2f + 0.5f) * scale - 0.5f;
    k(1, 2) = (716.4f + 0.5f) * scale - 0.5f + (float(options_.height) - 1440 * scale) / 2;
    return k;
}

Eigen::Matrix4f SimulatedSensor::projection() const {
    return projectionOf(intrinsics(), uint32_t(options_.width), uint32_t(options_.height));
}

float SimulatedSensor::exposure(uint32_t frame) const {
    const float turn = 2 * float(M_PI) * float(frame) / float(options_.driftFrames);
    // A quick flicker of about 17 frames a turn rides on a slow drift that takes driftFrames for
    // one.
    return 1 + options_.exposureSwing * std::sin(float(frame) * 0.37f) + options_.exposureDrift * std::sin(turn);
}

Eigen::Array3f SimulatedSensor::balance(uint32_t frame) const {
    const float turn = 2 * float(M_PI) * float(frame) / float(options_.driftFrames);
    // Runs at 0.7 of the drift's pace and out of phase, so colour and brightness do not change in
    // step. Red gains what blue loses, and green stays.
    const float warmth = 0.4f * options_.exposureDrift * std::sin(0.7f * turn + 1);
    return {1 + warmth, 1, 1 - warmth};
}

Pixels8 SimulatedSensor::colour(const Eigen::Matrix4f& worldFromCamera, uint32_t frame, const Eigen::Matrix4f* poseAtEnd) const {
    const int width = options_.width, height = options_.height, across = (width + tile - 1) / tile, down = (height + tile - 1) / tile;
    // Blur needs both the option and an end pose; the end pose alone sets how far the image
    // smears.
    const bool blurred = options_.motionBlur > 0 && poseAtEnd;
    const int moments = blurred ? 7 : 1;
    const auto& table = displayTable();
    // Dividing by the number of moments here makes the plain sum of all moments their mean.
    const Eigen::Array3f gain = balance(frame) * exposure(frame) / float(moments);
    // The squared distance from the middle to a corner, so falloff applies in full at the corners
    // and by a quarter halfway there.
    const float corner = float(width * width + height * height) / 4;
    Pixels8 image(width, height, 3);
    std::vector<uint16_t> kind(size_t(width) * height);
    std::vector<float> summed(blurred ? image.data.size() : 0);
    auto store = [&](int x, int y, float r, float g, float b) {
        const float light[] = {r, g, b};
        for (int c = 0; c < 3; ++c) {
            size_t slot = (size_t(y) * width + size_t(x)) * 3 + size_t(c);
            float value = table[size_t(std::sqrt(std::clamp(light[c] / brightest, 0.f, 1.f)) * tableSize)];
            // Noise is added after the display curve, in stored steps. It hangs on the slot, so
            // each channel has its own, and a pixel stored a second time gets the same noise
            // again.
            if (options_.imageNoise > 0) value += options_.imageNoise * 2.2f * gauss(options_.seed, frame, uint32_t(slot));
            image.data[slot] = uint8_t(std::clamp(value + 0.5f, 0.f, 255.f));
        }
    };

    for (int moment = 0; moment < moments; ++moment) {
        Eigen::Matrix4f pose = worldFromCamera;
        if (blurred) {
            // Seven moments give t = 0, 1/6 and so on to 1, so both end poses are included.
            float t = float(moment) / float(moments - 1);
            Eigen::Quaternionf a(Eigen::Matrix3f(pose.topLeftCorner<3, 3>())), b(Eigen::Matrix3f(poseAtEnd->topLeftCorner<3, 3>()));
            pose.topLeftCorner<3, 3>() = a.slerp(t, b).toRotationMatrix();
            pose.block<3, 1>(0, 3) = (1 - t) * pose.block<3, 1>(0, 3) + t * poseAtEnd->block<3, 1>(0, 3);
        }
        const Pinhole camera(pose, intrinsics());
        auto put = [&](int x, int y, float r, float g, float b) {
            const float dx = float(x) - float(width) / 2, dy = float(y) - float(height) / 2;
            const float bright = 1 - options_.falloff * (dx * dx + dy * dy) / corner;
            r *= bright * gain[0], g *= bright * gain[1], b *= bright * gain[2];
            // Blurred light is summed while still linear; the curve, noise and rounding in store()
            // may come only once, after the last moment.
            if (!blurred) return store(x, y, r, g, b);
            float* sum = &summed[(size_t(y) * width + size_t(x)) * 3];
            sum[0] += r, sum[1] += g, sum[2] += b;
        };
        // Each task owns one row of tiles and writes no pixel outside it, so image, kind and
        // summed need no lock.
        parallelFor(size_t(down), [&](size_t row) {
            SimulatedScene::Rays rays;
            SimulatedScene::Spots spots;
            for (int column = 0; column < across; ++column) {
                for (int i = 0; i < lanes; ++i) camera.aim(rays, i, float(column * tile + i % tile), float(int(row) * tile + i / tile));
                scene_->trace(camera.position, rays);
                toSpots(camera.position, rays, 1 / camera.focal, spots);
                scene_->paint(spots);
                for (int i = 0; i < lanes; ++i) {
                    int x = column * tile + i % tile, y = int(row) * tile + i / tile;
                    // The last tiles may stick out of the image: a width of 100 takes 13 tiles,
                    // the last with 4 columns outside. Their rays are traced but not stored.
                    if (x >= width || y >= height) continue;
                    put(x, y, spots.r[i], spots.g[i], spots.b[i]);
                    // Packs solid and face into one number to compare, solid 5 with face 3 giving
                    // 43. Faces must stay below 8 and solids below 8192 to remain distinct.
                    kind[size_t(y) * width + size_t(x)] = uint16_t(spots.solid[i] * 8 + spots.face[i]);
                }
            }
        });
        // The second pass replaces pixels through put(), which for a blurred image would add them
        // to the sum again.
        if (blurred) continue;
        // Outlines and creases again, with four rays a pixel.
        parallelFor(size_t(down), [&](size_t row) {
            SimulatedScene::Rays rays;
            SimulatedScene::Spots spots;
            for (int column = 0; column < across; ++column) {
                int found[lanes], count = 0;
                for (int i = 0; i < lanes; ++i) {
                    int x = column * tile + i % tile, y = int(row) * tile + i / tile;
                    if (x >= width || y >= height) continue;
                    const uint16_t* k = &kind[size_t(y) * width + size_t(x)];
                    // A pixel counts when one of its four neighbours shows another solid or face,
                    // so both sides of an outline are found. Neighbours may lie in other tiles,
                    // which is why the first pass has to be complete.
                    if ((x > 0 && k[-1] != *k) || (x + 1 < width && k[1] != *k) || (y > 0 && k[-width] != *k) || (y + 1 < height && k[width] != *k)) found[count++] = i;
                }
                for (int first = 0; first < count; first += lanes / 4) {
                    // No two of the four points share a column or a row, so even an upright or
                    // level edge is smoothed in quarter steps.
                    static constexpr float shift[4][2] = {{-0.125f, -0.375f}, {0.375f, -0.125f}, {0.125f, 0.375f}, {-0.375f, 0.125f}};
                    for (int i = 0; i < lanes; ++i) {
                        // Sixteen pixels fill a batch. With 20 found, the second batch has 4 and
                        // repeats the last one in its other lanes, so that all 64 rays are
                        // defined; the loop below stores only the real ones.
                        int pixel = found[std::min(first + i / 4, count - 1)];
                        camera.aim(rays, i, float(column * tile + pixel % tile) + shift[i % 4][0], float(int(row) * tile + pixel / tile) + shift[i % 4][1]);
                    }
                    scene_->trace(camera.position, rays);
                    toSpots(camera.position, rays, 1 / camera.focal, spots);
                    scene_->paint(spots);
                    for (int i = 0; i < lanes / 4 && first + i < count; ++i) {
                        int pixel = found[first + i];
                        float sum[3] = {};
                        for (int k = 4 * i; k < 4 * i + 4; ++k) sum[0] += spots.r[k] / 4, sum[1] += spots.g[k] / 4, sum[2] += spots.b[k] / 4;
                        put(column * tile + pixel % tile, int(row) * tile + pixel / tile, sum[0], sum[1], sum[2]);
                    }
                }
            }
        });
    }
    if (blurred)
        parallelFor(size_t(height), [&](size_t y) {
            for (int x = 0; x < width; ++x) {
                const float* sum = &summed[(y * size_t(width) + size_t(x)) * 3];
                store(x, int(y), sum[0], sum[1], sum[2]);
            }
        });
    return image;
}

Eigen::Vector2f SimulatedSensor::colourPixel(int x, int y) const {
    float sx = float(options_.width) / float(options_.depthWidth), sy = float(options_.height) / float(options_.depthHeight);
    float shift = options_.depthThroughCentres ? 0.5f : 0;
    // With 1920 colour and 256 depth columns a step is 7.5: depth pixel 10 looks through colour
    // pixel 78.25 when centres are matched, and 75 otherwise.
    return {(float(x) + shift) * sx - shift, (float(y) + shift) * sy - shift};
}

Depth SimulatedSensor::depth(const Eigen::Matrix4f& worldFromCamera, uint32_t frame) const {
    const int width = options_.depthWidth, height = options_.depthHeight;
    const Pinhole camera(worldFromCamera, intrinsics());
    Depth result{PixelsF(width, height), Pixels8(width, height), Pixels8(width, height)};
    std::vector<Vector3f> points(size_t(width) * height);
    const int across = (width + tile - 1) / tile, down = (height + tile - 1) / tile;
    parallelFor(size_t(down), [&](size_t row) {
        SimulatedScene::Rays rays;
        for (int column = 0; column < across; ++column) {
            for (int i = 0; i < lanes; ++i) {
                Eigen::Vector2f pixel = colourPixel(column * tile + i % tile, int(row) * tile + i / tile);
                camera.aim(rays, i, pixel.x(), pixel.y());
            }
            scene_->trace(camera.position, rays);
            for (int i = 0; i < lanes; ++i) {
                int x = column * tile + i % tile, y = int(row) * tile + i / tile;
                if (x >= width || y >= height) continue;
                Eigen::Vector2f pixel = colourPixel(x, y);
                result.metres.at(x, y) = rays.distance[i] * camera.perDistance(pixel.x(), pixel.y());
                result.people.at(x, y) = scene_->isPerson(rays.solid[i]) ? 255 : 0;
                // Relative to the camera, not the world: that suffices for the normals below and
                // makes the point itself the viewing direction.
                points[size_t(y) * width + size_t(x)] = rays.distance[i] * Vector3f(rays.x[i], rays.y[i], rays.z[i]);
            }
        }
    });
    // The loop below overwrites metres while other rows still read their neighbours, so edges are
    // judged on an undistorted copy.
    const PixelsF truth = result.metres;
    parallelFor(size_t(height), [&](size_t row) {
        const int y = int(row);
        for (int x = 0; x < width; ++x) {
            float d = truth.at(x, y);
            int x0 = std::max(x - 1, 0), x1 = std::min(x + 1, width - 1), y0 = std::max(y - 1, 0), y1 = std::min(y + 1, height - 1);
            auto point = [&](int a, int b) { return points[size_t(b) * width + size_t(a)]; };
            // How far the neighbours leave a plane tells an edge, the plane's slant a grazing view.
            float bend = 0;
            // Along a plane 1 / depth changes evenly from pixel to pixel, so this second
            // difference is zero at any slant. With d = 2 and neighbours at 2 and 2.2 m, bend * d
            // is 0.09, an edge of confidence 0. At the image border a direction lacking a
            // neighbour is left out.
            if (x0 < x && x < x1) bend = std::abs(1 / truth.at(x0, y) + 1 / truth.at(x1, y) - 2 / d);
            if (y0 < y && y < y1) bend = std::max(bend, std::abs(1 / truth.at(x, y0) + 1 / truth.at(x, y1) - 2 / d));
            Vector3f normal = (point(x1, y) - point(x0, y)).cross(point(x, y1) - point(x, y0)).normalized();
            float facing = std::abs(normal.dot(point(x, y).normalized()));
            int confidence = 2;
            if (bend * d > 0.03f || facing < 0.30f || d > 4) confidence = 1;
            // Has to follow the milder test, since whatever passes these limits passes those too
            // and must end at 0.
            if (bend * d > 0.08f || facing < 0.12f || d > 5) confidence = 0;
            result.confidence.at(x, y) = uint8_t(confidence);

            float measured = d;
            if (options_.offset == Offset::Constant) measured += 0.035f;
            if (options_.offset == Offset::Fading)   // the correction is told by the measured depth: a few steps find it
                for (int i = 0; i < 8; ++i) measured = d - DepthOffsetCorrection(measured, -0.035f);
            if (options_.depthNoise > 0)
                measured += options_.depthNoise * (0.0012f + 0.0012f * d * d) * (confidence == 2 ? 1.f : 3.f) * gauss(options_.seed, frame, uint32_t(y * width + x));
            result.metres.at(x, y) = std::max(0.f, measured);
        }
    });
    return result;
}

}
