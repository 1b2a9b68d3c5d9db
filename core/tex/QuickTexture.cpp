#include "core/tex/QuickTexture.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/base/Pixels.h"
#include "core/geometry/ObjText.h"
#include "core/meshing/Weld.h"
#include "core/scene/Image.h"
#include "core/tex/DepthRender.h"
#include "core/tex/SavedDepth.h"
#include "core/tex/exposure.h"
#include "core/tex/photographs.h"
#include "core/tex/projection.h"
#include "core/tex/textured_model.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <optional>
#include <tbb/enumerable_thread_specific.h>

namespace {
using tex::DepthRender;
using tex::Development;
using tex::Glimpse;
using tex::ProjectedVertex;
using tex::SavedDepth;
using tex::Sight;
using Colour = Eigen::Array3f;  // 0 to 255
constexpr int largestTexture = 8192;  // what every viewer can show

struct Scan {
    SimpleObjMesh mesh;
    LoadedFrames all;
    std::vector<FrameData> frames;  // those that are used
};

// The texture and where each face corner lies in it.
struct Painted {
    Pixels8 image;
    std::vector<float> texcoords;  // u, v per corner, v = 0 at the top
};

// Long captures are thinned to about 400 frames, but never by more than four.
std::vector<FrameData> thinned(const std::vector<FrameData>& frames) {
    size_t step = frames.size() <= 400 ? 1 : std::clamp<size_t>((frames.size() + 399) / 400, 2, 4);
    std::vector<FrameData> kept;
    for (size_t i = 0; i < frames.size(); i += step) kept.push_back(frames[i]);
    logFormat("Used step size: %zu ,  downsampled %zu frames to %zu frames", step, frames.size(), kept.size());
    return kept;
}

// Blur of a photograph in pixels: a quality of 0 is a turn of 3.5 rad/s, about 50 pixels in 1/100 s.
float sharpness(const Camera2& camera) { return 1 / (1 + 50 * std::clamp(1 - camera.motionQuality, 0.f, 1.f)); }

// Where a pixel lies in its photograph, from 0 to 1.
Eigen::Array2f placeIn(const Pixels8& photo, const Eigen::Vector2f& pixel) {
    return (pixel.array() + 0.5f) / Eigen::Array2f(float(photo.width), float(photo.height));
}

// What lies behind a face is painted on it only where no other photograph shows the face; what stands before it never is.
float trust(Sight sight) { return sight == Sight::confirmed ? 1 : sight == Sight::unmeasured ? 1e-3f : 1e-6f; }

void store(uint8_t* to, const Colour& colour) {
    for (int c = 0; c < 3; ++c) to[c] = uint8_t(std::clamp(colour[c] + 0.5f, 0.f, 255.f));
}

// Empty when the file can't be decoded: such a view sees nothing.
Pixels8 photograph(const FrameData& frame, int reduce) {
    auto image = readImage(frame.imagePath, 3, reduce);
    if (!image) logLine(image.reason());
    return image ? std::move(*image) : Pixels8{};
}

// Runs `body(frame number, scratch)` on all cores and reports `from` to `to`. False once cancelled.
template <class Scratch, class Body>
bool forEachFrame(size_t count, const Job& job, float from, float to, Body&& body) {
    tbb::enumerable_thread_specific<Scratch> scratch;
    std::atomic<size_t> done{0};
    parallelFor(count, [&](size_t i) {
        if (job.cancelled()) return;
        body(i, scratch.local());
        job.report(from + (to - from) * float(++done) / float(count));
    });
    return !job.cancelled();
}

// Twice the area in the photograph, positive when the face shows its front. Pixel rows run downwards.
float facingArea(const ProjectedVertex& a, const ProjectedVertex& b, const ProjectedVertex& c) {
    return (b.y - a.y) * (c.x - a.x) - (b.x - a.x) * (c.y - a.y);
}

bool insidePhotograph(const ProjectedVertex& v, const Camera2& camera) {
    return v.inverse > 0 && v.x >= 0 && v.y >= 0 && v.x <= float(camera.imageWidth) - 1 && v.y <= float(camera.imageHeight) - 1;
}

bool notBehind(float inverse, float nearestInverse) {
    if (nearestInverse == 0) return true;
    float depth = 1 / inverse;
    return depth <= 1 / nearestInverse + 0.02f + 0.01f * depth;
}

Eigen::Vector3f vertex(const SimpleObjMesh& mesh, uint32_t v) { return Eigen::Vector3f::Map(&mesh.positions[3 * size_t(v)]); }

float viewingCosine(const SimpleObjMesh& mesh, const uint32_t* corner, const Camera2& camera) {
    Eigen::Vector3f a = vertex(mesh, corner[0]), normal = (vertex(mesh, corner[1]) - a).cross(vertex(mesh, corner[2]) - a);
    Eigen::Vector3f toCamera = camera.imagePose.topRightCorner<3, 1>() - a;
    float length = normal.norm() * toCamera.norm();
    return length > 0 ? normal.dot(toCamera) / length : 0;
}

// Unit normals of the faces, each averaged over a neighbourhood. With the true ones, the unrest of a scanned
// surface would give neighbours different photographs, and every small error of their poses would show.
std::vector<Eigen::Vector3f> calmNormals(const SimpleObjMesh& mesh) {
    std::vector<Eigen::Vector3f> faces(mesh.numFaces()), vertices(mesh.numVertices());
    parallelFor(faces.size(), [&](size_t f) {
        const uint32_t* corner = &mesh.indices[3 * f];
        Eigen::Vector3f a = vertex(mesh, corner[0]);
        faces[f] = (vertex(mesh, corner[1]) - a).cross(vertex(mesh, corner[2]) - a);
    }, 4096);
    for (int round = 0; round < 6; ++round) {
        std::fill(vertices.begin(), vertices.end(), Eigen::Vector3f(0, 0, 0));
        for (size_t f = 0; f < faces.size(); ++f)
            for (int k = 0; k < 3; ++k) vertices[mesh.indices[3 * f + k]] += faces[f];
        parallelFor(faces.size(), [&](size_t f) {
            Eigen::Vector3f sum(0, 0, 0);
            for (int k = 0; k < 3; ++k) sum += vertices[mesh.indices[3 * f + k]];
            faces[f] = sum.norm() > 0 ? Eigen::Vector3f(sum.normalized()) : sum;
        }, 4096);
    }
    return faces;
}

// Faces that no photograph shows take the mean colour of those around them, from the hole's border inwards.
// `known` tells which have one; at least one must.
void spreadColours(const SimpleObjMesh& mesh, std::vector<Colour>& colours, std::vector<char>& known) {
    size_t faces = mesh.numFaces();
    if (std::find(known.begin(), known.end(), 0) == known.end()) return;

    struct Around { Colour sum{0, 0, 0}; uint32_t count = 0, firstHole = 0; };
    std::vector<Around> around(mesh.numVertices() + 1);
    Colour all{0, 0, 0};
    size_t seen = 0;
    auto add = [&](size_t f) {
        for (int k = 0; k < 3; ++k) {
            Around& at = around[mesh.indices[3 * f + k]];
            at.sum += colours[f], ++at.count;
        }
    };
    for (size_t f = 0; f < faces; ++f) {
        if (known[f]) add(f), all += colours[f], ++seen;
        else for (int k = 0; k < 3; ++k) ++around[mesh.indices[3 * f + k]].firstHole;
    }
    // The unknown faces around each place, one after the other.
    uint32_t total = 0;
    for (Around& at : around) total += at.firstHole, at.firstHole = total;
    std::vector<uint32_t> holes(total);
    for (size_t f = faces; f-- > 0;)
        if (!known[f]) for (int k = 0; k < 3; ++k) holes[--around[mesh.indices[3 * f + k]].firstHole] = uint32_t(f);

    std::vector<uint32_t> border, next;
    for (size_t f = 0; f < faces; ++f)
        if (!known[f] && std::any_of(&mesh.indices[3 * f], &mesh.indices[3 * f] + 3, [&](uint32_t v) { return around[v].count > 0; }))
            border.push_back(uint32_t(f)), known[f] = 1;
    while (!border.empty()) {
        for (uint32_t f : border) {
            Colour sum{0, 0, 0};
            float count = 0;
            for (int k = 0; k < 3; ++k) {
                const Around& at = around[mesh.indices[3 * size_t(f) + k]];
                if (at.count) sum += at.sum / float(at.count), ++count;
            }
            colours[f] = sum / count;
        }
        next.clear();
        for (uint32_t f : border) add(f);
        for (uint32_t f : border)
            for (int k = 0; k < 3; ++k) {
                uint32_t at = mesh.indices[3 * size_t(f) + k];
                for (uint32_t h = around[at].firstHole; h < around[at + 1].firstHole; ++h)
                    if (!known[holes[h]]) known[holes[h]] = 1, next.push_back(holes[h]);
            }
        border.swap(next);
    }
    for (size_t f = 0; f < faces; ++f)
        if (!known[f]) colours[f] = all / float(seen);
}

// Every texel twice as wide and high, which saves its colour from its neighbours', while the texture stays small enough.
Pixels8 doubled(Pixels8 image) {
    if (2 * image.width > largestTexture) return image;
    Pixels8 large(2 * image.width, 2 * image.height, 3);
    parallelFor(size_t(image.height), [&](size_t y) {
        const uint8_t* from = image.row(int(y));
        uint8_t* to = large.row(int(2 * y));
        for (int x = 0; x < image.width; ++x, from += 3, to += 6)
            for (int c = 0; c < 3; ++c) to[c] = to[c + 3] = from[c];
        std::copy_n(large.row(int(2 * y)), size_t(large.width) * 3, large.row(int(2 * y + 1)));
    }, 64);
    return large;
}

// ---- one cell for every two faces

// Two right triangles with a diagonal between them.
struct Cell {
    int size;  // texels
    int leg = size - 2;  // of a triangle, between texel centres

    // A face's corner in texels from the cell's origin.
    Eigen::Vector2f corner(bool odd, int k) const {
        const float near = 0.5f, far = float(size) - 0.5f, side = float(leg);
        if (odd) return {k == 0 ? far - side : far, k == 2 ? near + side : near};
        return {k == 1 ? near + side : near, k == 2 ? far - side : far};
    }

    // Calls `put(x, y, weights of the three corners, whether both faces share the texel)` for each texel of a face's half.
    template <class Put>
    void forEachTexel(bool odd, Put&& put) const {
        for (int y = 0; y < size; ++y)
            for (int x = odd ? y : 0; x < (odd ? size : y + 1); ++x) {
                float s = float(odd ? size - 1 - x : x) / float(leg), t = float(odd ? y : size - 1 - y) / float(leg);
                put(x, y, odd ? Eigen::Vector3f(s, 1 - s - t, t) : Eigen::Vector3f(1 - s - t, s, t), x == y);
            }
    }
};

// Turns each face so that the corner with its widest angle lies in the right angle of its half of a cell.
// Elsewhere the texels would be sheared, and thin lines would fall apart into slanting strokes.
void turnIntoCells(SimpleObjMesh& mesh) {
    parallelFor(mesh.numFaces(), [&](size_t f) {
        auto* corner = &mesh.indices[3 * f];
        auto opposite = [&](size_t k) { return (vertex(mesh, corner[(k + 1) % 3]) - vertex(mesh, corner[(k + 2) % 3])).squaredNorm(); };
        size_t widest = 0;
        for (size_t k = 1; k < 3; ++k)
            if (opposite(k) > opposite(widest)) widest = k;
        std::rotate(corner, corner + (widest + 3 - f % 2) % 3, corner + 3);  // the right angle is corner 0 of even faces, 1 of odd ones
    }, 4096);
}

struct CellTexture {
    const SimpleObjMesh& mesh;
    int cells;  // in a row
    Cell cell;
    Pixels8 image;

    explicit CellTexture(const SimpleObjMesh& mesh)
        : mesh(mesh), cells(int(std::ceil(std::sqrt(double((mesh.numFaces() + 1) / 2))))), cell{std::clamp(largestTexture / cells, 3, 8)},
          image(cell.size * cells, cell.size * cells, 3) {}

    // Of its cell, in texels.
    Eigen::Vector2i origin(size_t face) const {
        const int number = int(face / 2);
        return {number % cells * cell.size, number / cells * cell.size};
    }

    // The texels between a cell's two faces hold the mean of both, which are painted at different times.
    void put(size_t face, int x, int y, bool shared, const Colour& colour) {
        uint8_t value[3], *to = &image.at(origin(face).x() + x, origin(face).y() + y);
        store(value, colour);
        bool alone = face + 1 == mesh.numFaces() && face % 2 == 0;
        for (int c = 0; c < 3; ++c) {
            if (!shared || alone) to[c] = value[c];
            else std::atomic_ref(to[c]).fetch_add(uint8_t((value[c] + face % 2) / 2), std::memory_order_relaxed);
        }
    }

    /// `matrix` leads into `photo`.
    Colour paint(size_t face, const Eigen::Matrix<float, 3, 4>& matrix, const Pixels8& photo, const Development& development) {
        Eigen::Matrix3f corners;
        for (int k = 0; k < 3; ++k) corners.col(k) = matrix * vertex(mesh, mesh.indices[3 * face + k]).homogeneous();
        Colour sum{0, 0, 0};
        cell.forEachTexel(face % 2, [&](int x, int y, const Eigen::Vector3f& weights, bool shared) {
            Eigen::Vector3f at = corners * weights;
            Colour colour(0, 0, 0);
            if (at.z() > 0) {
                const Eigen::Vector2f pixel = at.hnormalized();
                colour = development(image::colour_at(photo, pixel), placeIn(photo, pixel));
            }
            put(face, x, y, shared, colour);
            if (!shared) sum += colour;
        });
        return sum / float(cell.size * (cell.size - 1) / 2);
    }

    void fill(size_t face, const Colour& colour) {
        cell.forEachTexel(face % 2, [&](int x, int y, const Eigen::Vector3f&, bool shared) { put(face, x, y, shared, colour); });
    }
};

// How many of a photograph's pixels in a row come to lie in one texel, at the median of `faces`: a power of two up to 8.
// At that reduction a texel is their mean, instead of one of them by chance.
int pixelsPerTexel(const SimpleObjMesh& mesh, const Eigen::Matrix<float, 3, 4>& matrix, const std::vector<uint32_t>& faces,
                   const Cell& cell) {
    std::vector<float> sizes;
    for (size_t i = 0; i < faces.size(); i += faces.size() / 1000 + 1) {
        std::array<Eigen::Vector2f, 3> at;
        for (size_t k = 0; k < 3; ++k) at[k] = (matrix * vertex(mesh, mesh.indices[3 * faces[i] + k]).homogeneous()).hnormalized();
        Eigen::Vector2f u = at[1] - at[0], v = at[2] - at[0];
        sizes.push_back(std::sqrt(std::abs(u.x() * v.y() - u.y() * v.x())) / float(cell.leg));
    }
    std::nth_element(sizes.begin(), sizes.begin() + std::ptrdiff_t(sizes.size() / 2), sizes.end());
    const float size = sizes[sizes.size() / 2];
    return size >= 8 ? 8 : size >= 4 ? 4 : size >= 2 ? 2 : 1;
}

Result<Painted> paintCells(const Scan& scan, const Job& job) {
    const auto& [mesh, all, frames] = scan;
    size_t faces = mesh.numFaces();
    struct Scratch {
        std::vector<ProjectedVertex> seen;
        std::vector<uint8_t> visible;  // per vertex
        DepthRender depth;
    };
    // Close to the edge of something nearer, a small error of the mesh would show that instead.
    constexpr uint8_t seen = 1, clear = 2;

    logLine(" ------- computing score");
    const std::vector<Eigen::Vector3f> normals = calmNormals(mesh);
    std::vector<uint64_t> best(faces);  // score's bits above, complement of the frame number below
    size_t stride = std::max<size_t>(faces / 20000, 1);
    std::vector<std::vector<Glimpse>> glimpses(frames.size());
    std::atomic<size_t> damaged{0};
    bool going = forEachFrame<Scratch>(frames.size(), job, 0, 0.5f, [&](size_t i, Scratch& s) {
        const Camera2& camera = frames[i].camera;
        constexpr int reduce = 8;
        Pixels8 small = photograph(frames[i], reduce);
        if (small.empty() && ++damaged) return;
        projectVertices(mesh, camera, s.seen);
        s.depth.render(mesh, camera, s.seen, 4);
        s.visible.resize(s.seen.size());
        for (size_t v = 0; v < s.seen.size(); ++v) {
            const ProjectedVertex& p = s.seen[v];
            s.visible[v] = insidePhotograph(p, camera) && notBehind(p.inverse, s.depth.at(p.x, p.y)) ? seen : 0;
        }
        s.depth.spreadNearest(4);
        for (size_t v = 0; v < s.seen.size(); ++v)
            if (s.visible[v] && 1 / s.seen[v].inverse < 1.05f / s.depth.at(s.seen[v].x, s.seen[v].y) + 0.1f) s.visible[v] |= clear;
        const SavedDepth measured(frames[i]);
        float sharp = sharpness(camera);
        for (size_t f = 0; f < faces; ++f) {
            const uint32_t* corner = &mesh.indices[3 * f];
            int visible = s.visible[corner[0]] & s.visible[corner[1]] & s.visible[corner[2]];
            if (!visible) continue;
            const ProjectedVertex &a = s.seen[corner[0]], &b = s.seen[corner[1]], &c = s.seen[corner[2]];
            if (!(facingArea(a, b, c) > 0)) continue;
            // Pixels for a piece of the surface, once more by the angle.
            float cosine = std::max(normals[f].dot((camera.position - vertex(mesh, corner[0])).normalized()), 0.02f);
            float score = sharp * a.inverse * a.inverse * cosine * cosine * (visible & clear ? 1 : 0.1f);
            auto ranked = [&] { return uint64_t(std::bit_cast<uint32_t>(score)) << 32 | ~uint32_t(i); };
            std::atomic_ref slot(best[f]);
            uint64_t held = slot.load(std::memory_order_relaxed);
            const bool compared = f % stride == 0;
            if (!compared && ranked() <= held) continue;  // what follows only lowers it
            const Eigen::Vector2f middle(tex::reduced((a.x + b.x + c.x) / 3, reduce), tex::reduced((a.y + b.y + c.y) / 3, reduce));
            const Colour colour = image::colour_at(small, middle);
            const Sight sight = measured(a, b, c);
            if (sight == Sight::hidden) continue;
            score *= tex::unclipped(colour) * trust(sight);
            const uint64_t mine = ranked();
            while (mine > held && !slot.compare_exchange_weak(held, mine, std::memory_order_relaxed)) {}
            if (compared && sight < Sight::beyond) glimpses[i].push_back({uint32_t(f / stride), colour, placeIn(small, middle)});
        }
    });
    if (!going) return Failure::cancelled();
    tex::tell_left_out(all, damaged, job);

    logLine(" ------- Getting average color");
    const std::vector<Development> developed = tex::developments(glimpses, faces / stride + 1);
    std::vector<std::vector<uint32_t>> shownBy(frames.size());
    for (size_t f = 0; f < faces; ++f)
        if (best[f]) shownBy[~uint32_t(best[f])].push_back(uint32_t(f));

    logLine(" ------- Rendering triangles");
    CellTexture texture(mesh);
    std::vector<Colour> colours(faces, Colour(0, 0, 0));
    std::vector<char> known(faces, 0);
    struct Nothing {};
    going = forEachFrame<Nothing>(frames.size(), job, 0.5f, 0.9f, [&](size_t i, Nothing&) {
        if (shownBy[i].empty()) return;
        auto matrix = tex::pixelFromWorld(frames[i].camera);
        const int reduce = pixelsPerTexel(mesh, matrix, shownBy[i], texture.cell);
        Pixels8 photo = photograph(frames[i], reduce);
        if (photo.empty()) return;
        matrix = tex::pixelFromWorld(frames[i].camera, 1 / float(reduce), 1 / float(reduce));
        for (uint32_t f : shownBy[i]) colours[f] = texture.paint(f, matrix, photo, developed[i]), known[f] = 1;
    });
    if (!going) return Failure::cancelled();
    if (std::find(known.begin(), known.end(), 1) == known.end()) return Failure{"no face could be textured"};
    std::vector<char> painted = known;
    spreadColours(mesh, colours, known);
    for (size_t f = 0; f < faces; ++f)
        if (!painted[f]) texture.fill(f, colours[f]);

    Painted result;
    float side = float(texture.image.width);
    result.texcoords.reserve(6 * faces);
    for (size_t f = 0; f < faces; ++f)
        for (int k = 0; k < 3; ++k) {
            const Eigen::Vector2f at = (texture.origin(f).cast<float>() + texture.cell.corner(f % 2, k)) / side;
            result.texcoords.insert(result.texcoords.end(), at.data(), at.data() + 2);
        }
    result.image = doubled(std::move(texture.image));
    return result;
}

// ---- one colour for every face

Colour meanColour(const Pixels8& small, int reduce, const ProjectedVertex& a, const ProjectedVertex& b, const ProjectedVertex& c, float area) {
    int steps = std::clamp(int(std::sqrt(area) / float(2 * reduce)), 1, 12);  // along an edge: large faces need more samples
    Colour sum{0, 0, 0};
    int count = 0;
    for (int i = 0; i < steps; ++i)
        for (int j = 0; i + j < steps; ++j, ++count) {
            float s = (float(i) + 1 / 3.f) / float(steps), t = (float(j) + 1 / 3.f) / float(steps), r = 1 - s - t;
            sum += image::colour_at(small, {tex::reduced(r * a.x + s * b.x + t * c.x, reduce), tex::reduced(r * a.y + s * b.y + t * c.y, reduce)}).array();
        }
    return sum / float(count);
}

Result<Painted> paintFaces(const Scan& scan, const Job& job) {
    const auto& [mesh, all, frames] = scan;
    size_t faces = mesh.numFaces();
    struct Scratch {
        std::vector<ProjectedVertex> seen;
        DepthRender depth;
    };
    // Whole numbers, so that the sums don't depend on the order of the frames.
    struct Sum { uint32_t colour[3] = {}, weight = 0; };
    std::vector<Sum> sums(faces);
    std::vector<Colour> means;
    std::vector<Development> developed;
    size_t stride = std::max<size_t>(faces / 20000, 1);
    std::vector<std::vector<Glimpse>> glimpses(frames.size());
    constexpr int reduce = 4, depthReduce = 6, radius = 4;
    std::vector<Pixels8> photographs(frames.size());  // half a megabyte each
    std::vector<std::optional<SavedDepth>> measured(frames.size());

    // At first it looks at some faces, to find how to develop the photographs. Then adds what every photograph shows of each face;
    // with `means` known, what differs from them counts less.
    auto gather = [&](float from, float to) {
        return forEachFrame<Scratch>(frames.size(), job, from, to, [&](size_t i, Scratch& s) {
            const Camera2& camera = frames[i].camera;
            Pixels8& small = photographs[i];
            if (developed.empty()) small = photograph(frames[i], reduce);
            if (small.empty()) return;
            if (developed.empty()) measured[i].emplace(frames[i]);
            projectVertices(mesh, camera, s.seen);
            s.depth.render(mesh, camera, s.seen, depthReduce);
            s.depth.spreadNearest(radius);  // colours near an edge may belong to what is before it
            float sharp = sharpness(camera);
            for (size_t f = 0; f < faces; f += developed.empty() ? stride : 1) {
                const uint32_t* corner = &mesh.indices[3 * f];
                const ProjectedVertex &a = s.seen[corner[0]], &b = s.seen[corner[1]], &c = s.seen[corner[2]];
                if (!insidePhotograph(a, camera) || !insidePhotograph(b, camera) || !insidePhotograph(c, camera)) continue;
                float area = facingArea(a, b, c);
                if (!(area > 0)) continue;
                // The nearest point of the face's own plane in the same window.
                float db = b.inverse - a.inverse, dc = c.inverse - a.inverse;
                float perColumn = std::abs((dc * (b.y - a.y) - db * (c.y - a.y)) / area);
                float perRow = std::abs((db * (c.x - a.x) - dc * (b.x - a.x)) / area);
                float reach = (radius + 0.5f) * depthReduce * (perColumn + perRow);
                if (!notBehind((a.inverse + b.inverse + c.inverse) / 3 + reach,
                               s.depth.at((a.x + b.x + c.x) / 3, (a.y + b.y + c.y) / 3))) continue;
                const Sight sight = (*measured[i])(a, b, c);
                if (sight == Sight::hidden) continue;
                Colour colour = meanColour(small, reduce, a, b, c, area);
                const Eigen::Vector2f middle(tex::reduced((a.x + b.x + c.x) / 3, reduce), tex::reduced((a.y + b.y + c.y) / 3, reduce));
                const Eigen::Array2f place = placeIn(small, middle);
                if (developed.empty()) {
                    if (sight < Sight::beyond) glimpses[i].push_back({uint32_t(f / stride), colour, place});
                    continue;
                }
                colour = developed[i](colour, place);
                float weight = 1000 * sharp * std::max(viewingCosine(mesh, corner, camera), 0.f) * trust(sight);
                if (!means.empty()) weight /= 1 + (colour - means[f]).matrix().squaredNorm() / 400;
                auto whole = uint32_t(weight) + 1;
                for (int k = 0; k < 3; ++k)
                    std::atomic_ref(sums[f].colour[k]).fetch_add(uint32_t(colour[k] * float(whole) + 0.5f), std::memory_order_relaxed);
                std::atomic_ref(sums[f].weight).fetch_add(whole, std::memory_order_relaxed);
            }
        });
    };
    auto normalise = [&] {
        means.assign(faces, Colour(0, 0, 0));
        for (size_t f = 0; f < faces; ++f)
            if (sums[f].weight) means[f] = Colour(float(sums[f].colour[0]), float(sums[f].colour[1]), float(sums[f].colour[2])) / float(sums[f].weight);
    };

    logLine(" ------- computing score");
    if (!gather(0, 0.2f)) return Failure::cancelled();
    tex::tell_left_out(all, size_t(std::count_if(photographs.begin(), photographs.end(), [](auto& photo) { return photo.empty(); })), job);
    developed = tex::developments(glimpses, faces / stride + 1);
    if (!gather(0.2f, 0.5f)) return Failure::cancelled();
    normalise();
    std::fill(sums.begin(), sums.end(), Sum{});
    if (!gather(0.5f, 0.8f)) return Failure::cancelled();
    normalise();

    std::vector<char> known(faces);
    for (size_t f = 0; f < faces; ++f) known[f] = sums[f].weight > 0;
    if (std::find(known.begin(), known.end(), 1) == known.end()) return Failure{"no face could be textured"};
    spreadColours(mesh, means, known);

    int side = int(std::ceil(std::sqrt(double(faces))));
    Painted result;
    Pixels8 image(side, side, 3);
    result.texcoords.reserve(6 * faces);
    for (size_t f = 0; f < faces; ++f) {
        store(&image.data[3 * f], means[f]);
        for (int k = 0; k < 3; ++k) {
            result.texcoords.push_back((float(f % size_t(side)) + 0.5f) / float(side));
            result.texcoords.push_back((float(f / size_t(side)) + 0.5f) / float(side));
        }
    }
    result.image = doubled(std::move(image));
    return result;
}

// ---- files

// Each corner of a face becomes a vertex of its own.
tex::TexturedModel modelOf(const SimpleObjMesh& mesh, Painted painted) {
    tex::TexturedModel model;
    model.texture = std::move(painted.image);
    model.mesh.texcoords = std::move(painted.texcoords);
    parallelResize(model.mesh.indices, mesh.indices.size());
    parallelResize(model.mesh.positions, 3 * mesh.indices.size());
    parallelFor(mesh.indices.size(), [&](size_t i) {
        model.mesh.indices[i] = uint32_t(i);
        std::copy_n(&mesh.positions[3 * size_t(mesh.indices[i])], 3, &model.mesh.positions[3 * i]);
        float& v = model.mesh.texcoords[2 * i + 1];
        v = 1 - v;
    }, 1 << 14);
    return model;
}

// Neighbouring cells have nothing in common: their colours must not bleed, nor may a corner miss its texel.
const tex::ModelStyle style{
    .head = "# " + std::string(productAddress) + "\n",
    .material = "Ka 0.200000 0.200000 0.200000\nKd 1.000000 1.000000 1.000000\nKs 1.000000 1.000000 1.000000\n"
                "Tr 0.000000\nillum 2\nNs 0.000000\n",
    .texcoordDecimals = 6, .jpegQuality = 100};

SaveAnchorReturnInfo textured(const std::string& meshPath, const std::string& framesFolder, const std::string& outputFolder,
                              const std::string& imagesFolder, const Job& job, Result<Painted> (*paint)(const Scan&, const Job&)) {
    auto start = std::chrono::steady_clock::now();
    SaveAnchorReturnInfo info;
    auto failed = [&](const std::string& reason) {
        logFormat("[Error] %s", reason.c_str());
        job.fail(reason);
        return info;
    };
    try {
        Scan scan;
        auto mesh = readObj(meshPath);
        if (!mesh) return failed(mesh.reason());
        scan.mesh = std::move(mesh->mesh);
        weld(scan.mesh);
        logFormat("Loaded mesh with %zu verts, %zu faces", scan.mesh.numVertices(), scan.mesh.numFaces());
        if (!scan.mesh.numFaces()) return failed("\"" + meshPath + "\" holds no faces");
        scan.all = tex::load_photographs(scan.mesh.positions, framesFolder, imagesFolder.empty() ? framesFolder : imagesFolder);
        tex::turn_towards_cameras(scan.mesh.indices, scan.mesh.positions, scan.all, job);
        turnIntoCells(scan.mesh);
        scan.frames = thinned(scan.all);

        auto painted = paint(scan, job);
        if (!painted) return failed(painted.reason());
        if (!job.report(0.92f)) return failed(Failure::cancelled().reason);
        auto written = modelOf(scan.mesh, std::move(*painted)).save_to_files(outputFolder + "/textured_output", style);
        if (!written) return failed(written.reason());
        info.numVerts = scan.mesh.indices.size(), info.numFaces = scan.mesh.numFaces(), info.success = 1;
    } catch (const std::exception& error) {
        return failed(error.what());
    }
    job.report(1);
    logFormat(" ------ %5.2f seconds", std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count());
    return info;
}

}

SaveAnchorReturnInfo quick_texture_mesh_full(const std::string& mesh_path, const std::string& frames_folder,
                                             const std::string& output_folder, const Job& job, const std::string& images_folder) {
    return textured(mesh_path, frames_folder, output_folder, images_folder, job, paintCells);
}

SaveAnchorReturnInfo quick_texture_mesh(const std::string& mesh_path, const std::string& frames_folder,
                                        const std::string& output_folder, const Job& job, const std::string& images_folder) {
    return textured(mesh_path, frames_folder, output_folder, images_folder, job, paintFaces);
}
