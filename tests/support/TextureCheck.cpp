/*
 * Compares a textured model with a function that knows the true colour of each surface point. It
 * first picks sample points on each face and asks for their true colours in parallel, then walks
 * the faces in order to read the texture there and add up errors weighted by area. The same walk
 * pairs up the faces at each edge to find where the texture is cut. Sums become means only at the
 * end, when the whole area is known.
 */
#include "tests/support/TextureCheck.h"

#include "core/base/Parallel.h"
#include "core/base/Pixels.h"
#include "core/geometry/SimpleObjMesh.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <cmath>
#include <map>
#include <random>
#include <stdexcept>

using Eigen::Vector2f, Eigen::Vector3f;

TextureCheck TextureCheck::of(const std::filesystem::path& folder, const std::function<Vector3f(const Vector3f&)>& colourAt) {
    SimpleObjMesh mesh;
    auto image = readImage(folder / "textured_output.jpg");
    if (!simple_obj_load((folder / "textured_output.obj").c_str(), mesh) || !mesh.isTextured() || !image)
        throw std::runtime_error("There is no textured model");
    auto point = [&](uint32_t v) { return Vector3f(Vector3f::Map(&mesh.positions[3 * size_t(v)])); };
    auto place = [&](uint32_t v) { return Vector2f(Vector2f::Map(&mesh.texcoords[2 * size_t(v)])); };
    auto shown = [&](const Vector2f& uv) {
        // Pixel centres lie at halves, hence the shift. The upper limit keeps the right neighbour
        // x0 + 1 within the image: a width of 100 allows up to 98.99.
        float x = std::clamp(uv.x() * float(image->width) - 0.5f, 0.f, float(image->width) - 1.01f);
        // Texture coordinates count upwards from the bottom, image rows downwards from the top.
        float y = std::clamp((1 - uv.y()) * float(image->height) - 0.5f, 0.f, float(image->height) - 1.01f);
        int x0 = int(x), y0 = int(y);
        Vector3f colour;
        for (int c = 0; c < 3; ++c) {
            float top = std::lerp(float(image->at(x0, y0, c)), float(image->at(x0 + 1, y0, c)), x - float(x0));
            float bottom = std::lerp(float(image->at(x0, y0 + 1, c)), float(image->at(x0 + 1, y0 + 1, c)), x - float(x0));
            colour[c] = std::lerp(top, bottom, y - float(y0));
        }
        return colour;
    };

    // For each face a random point, and two points 4 mm apart in the middle of its longest edge.
    struct Sample { Vector3f weights, truth, from, to, trueFrom, trueTo; float length; };
    std::vector<Sample> samples(mesh.numFaces());
    // The fixed seed repeats the same points in each run. They are drawn before the parallel loop,
    // so the order of the threads can't change them.
    std::mt19937 random(1);
    std::uniform_real_distribution<float> unit(0, 1);
    for (Sample& sample : samples) {
        float s = unit(random), t = unit(random);
        // Folds the other half of the square back into the triangle, which keeps the points evenly
        // spread: 0.8 and 0.6 become 0.2 and 0.4.
        if (s + t > 1) s = 1 - s, t = 1 - t;
        sample.weights = {1 - s - t, s, t};
    }
    constexpr float apart = 0.004f;
    // `colourAt` is called from several threads at once and has to allow that. Each call writes to
    // its own sample only.
    parallelFor(samples.size(), [&](size_t f) {
        Sample& sample = samples[f];
        const uint32_t* v = &mesh.indices[3 * f];
        Eigen::Matrix3f corners;
        for (int k = 0; k < 3; ++k) corners.col(k) = point(v[k]);
        sample.truth = colourAt(corners * sample.weights);
        sample.length = 0;
        for (int k = 0; k < 3; ++k) {
            float length = (corners.col((k + 1) % 3) - corners.col(k)).norm();
            if (length <= sample.length) continue;
            sample.length = length;
            sample.from = sample.to = Vector3f::Zero();
            // Weights of the two corners: an edge of 0.1 m gives 0.52 and 0.48, which are 4 mm
            // apart.
            sample.from[k] = sample.to[(k + 1) % 3] = 0.5f + apart / 2 / length;
            sample.from[(k + 1) % 3] = sample.to[k] = 0.5f - apart / 2 / length;
        }
        // On a shorter edge the two points would lie beyond its ends, so such faces don't count
        // towards the detail.
        if (sample.length >= apart) sample.trueFrom = colourAt(corners * sample.from), sample.trueTo = colourAt(corners * sample.to);
    }, 256);

    TextureCheck check;
    check.faces = mesh.numFaces();
    struct Side { Vector2f from, to; };
    std::map<std::array<float, 6>, Side> open;  // by the positions of the edge's ends
    double steps = 0, cuts = 0, kept = 0, differences = 0;
    std::vector<Vector3f> colours;
    std::vector<float> areas;
    Eigen::Array3d trueLight(0, 0, 0), ownLight(0, 0, 0);
    for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        const uint32_t* v = &mesh.indices[i];
        float area = (point(v[1]) - point(v[0])).cross(point(v[2]) - point(v[0])).norm() / 2;
        const Sample& sample = samples[i / 3];
        auto at = [&](const Vector3f& weights) {
            return shown(weights[0] * place(v[0]) + weights[1] * place(v[1]) + weights[2] * place(v[2]));
        };
        const Vector3f colour = at(sample.weights);
        const float off = (sample.truth - colour).cwiseAbs().mean();
        colours.push_back(colour), areas.push_back(area);
        // Together with the next sum this gives, for each channel, the gain with the least squared
        // error.
        trueLight += double(area) * (sample.truth.array() * colour.array()).cast<double>();
        ownLight += double(area) * colour.array().square().cast<double>();
        check.area += area;
        check.error += area * off;
        if (off > 40) check.wrong += area;
        if (colour.sum() < 20 && sample.truth.sum() > 90) check.black += area;
        if (sample.length >= apart) {
            const Vector3f difference = sample.trueTo - sample.trueFrom;
            // Projects the shown difference onto the true one: half the contrast counts as 0.5,
            // and a reversed one is negative.
            kept += double(area * difference.dot(at(sample.to) - at(sample.from)));
            differences += double(area * difference.squaredNorm());
        }
        for (int k = 0; k < 3; ++k) {
            uint32_t a = v[k], b = v[(k + 1) % 3];
            Vector3f p = point(a), q = point(b);
            // Neighbours run along an edge in opposite directions and may use different vertices
            // at a cut. Ordering the ends by position gives both the same key.
            if (std::lexicographical_compare(q.data(), q.data() + 3, p.data(), p.data() + 3)) std::swap(a, b), std::swap(p, q);
            auto [other, first] = open.try_emplace({p.x(), p.y(), p.z(), q.x(), q.y(), q.z()}, Side{place(a), place(b)});
            if (first) continue;
            const Side& side = other->second;
            // Equal positions with different texture coordinates mean that the texture is cut
            // here.
            if ((side.from - place(a)).norm() + (side.to - place(b)).norm() > 1e-5f) {
                for (float along : {0.25f, 0.5f, 0.75f})
                    steps += (shown(side.from + along * (side.to - side.from)) - shown(place(a) + along * (place(b) - place(a)))).cwiseAbs().mean();
                // Counts the three points compared, not edges, so that the quotient is a mean per
                // point.
                cuts += 3;
            }
            // A pair is complete; another face at the same edge would begin a new one.
            open.erase(other);
        }
    }
    // The lower bound avoids a division by zero where a channel is black all over.
    const Eigen::Array3f gain = (trueLight / ownLight.max(1e-9)).cast<float>();
    // This divides by the area itself, so it isn't among the sums divided below.
    for (size_t f = 0; f < colours.size(); ++f) check.unevenness += areas[f] * (samples[f].truth.array() - gain * colours[f].array()).abs().mean() / check.area;
    check.error /= check.area, check.black /= check.area, check.wrong /= check.area;
    check.seamStep = cuts > 0 ? float(steps / cuts) : 0;
    // Without any true difference to measure, nothing counts as lost.
    check.detail = differences > 0 ? float(kept / differences) : 1;
    return check;
}
