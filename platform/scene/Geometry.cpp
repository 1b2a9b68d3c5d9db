/*
 * Holds a mesh or a point cloud as views into shared arrays, and derives from them what drawing
 * and touching need: bounds, point sizes, smooth normals, coarser meshes and mipmaps. Rays are
 * tested against a tree of boxes that is built at the first need and kept from then on. Heavy
 * loops run in parallel by giving each part its own output, which is merged or copied afterwards.
 * Coordinates that aren't finite are left out of bounds and areas, so a few broken vertices don't
 * spoil the rest.
 */
#include "platform/scene/Geometry.h"

#include "core/base/Parallel.h"
#include "core/base/PixelTools.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <atomic>
#include <cmath>
#include <cstring>
#include <numeric>

namespace view3d {

using Eigen::Vector3f;

uint32_t packNormal(const Vector3f& unit) {
    // A part becomes a whole number from -511 to 511 in ten bits of two's complement: 1 gives 511,
    // and -1 gives 513. The mask cuts off the sign bits that would run into the neighbours.
    auto part = [](float f) { return uint32_t(int(std::lround(std::clamp(f, -1.f, 1.f) * 511))) & 1023; };
    return part(unit.x()) | part(unit.y()) << 10 | part(unit.z()) << 20;
}

Vector3f unpackNormal(uint32_t packed) {
    // The left shift brings the part's sign to the top bit and the right shift spreads it again,
    // so 513 returns as -511 and then -1. The limit catches -512, which would fall below -1.
    auto part = [&](int shift) { return std::max(-1.f, float(int32_t(packed << (22 - shift)) >> 22) / 511); };
    return {part(0), part(10), part(20)};
}

uint32_t packColor(float red, float green, float blue, float alpha) {
    // Rounds to the nearest step, and red takes the lowest byte: 1, 0.5, 0 with alpha 1 gives
    // 0xFF0080FF.
    auto part = [](float f) { return uint32_t(std::lround(std::clamp(f, 0.f, 1.f) * 255)); };
    return part(red) | part(green) << 8 | part(blue) << 16 | part(alpha) << 24;
}

namespace {

Box boundsOf(std::span<const float> positions) {
    const size_t count = positions.size() / 3, grain = 1 << 16;
    std::vector<Box> parts(count / grain + 1);
    // A part covers 65,536 points and fills a box of its own, so the threads need no lock.
    parallelFor(parts.size(), [&](size_t part) {
        for (size_t i = part * grain; i < std::min(count, (part + 1) * grain); ++i) {
            const Vector3f p = Eigen::Map<const Vector3f>(&positions[i * 3]);
            if (p.allFinite()) parts[part].add(p);
        }
    });
    Box all;
    for (const Box& part : parts) all.add(part);
    return all;
}

/// The usual distance between neighbours, from some points compared with all.
float spacing(std::span<const float> positions, const Box& bounds) {
    // 48 samples against all points keep the cost linear in the number of points.
    const size_t count = positions.size() / 3, samples = std::min<size_t>(count, 48);
    if (count < 2) return std::max(bounds.radius() / 50, 0.01f);
    std::vector<float> nearest(samples);
    parallelFor(samples, [&](size_t s) {
        // Spreads the samples evenly over the array: of 1000 points it takes 0, 20, 40 and so on.
        const size_t own = s * (count / samples);
        const float x = positions[own * 3], y = positions[own * 3 + 1], z = positions[own * 3 + 2];
        float best = INFINITY;
        for (size_t i = 0; i < count; ++i) {
            const float dx = positions[i * 3] - x, dy = positions[i * 3 + 1] - y, dz = positions[i * 3 + 2] - z;
            const float d = dx * dx + dy * dy + dz * dz;
            // A distance of zero is the point itself or a duplicate and doesn't count. Comparisons
            // with NaN fail, so broken points drop out too.
            best = d > 0 && d < best ? d : best;
        }
        nearest[s] = std::sqrt(best);
    });
    // The three-quarter mark, entry 36 of 48, serves the sparser regions without following the
    // outliers. The factor of 1.6 widens it; if even this entry found no neighbour, 1 cm is used.
    std::nth_element(nearest.begin(), nearest.begin() + samples * 3 / 4, nearest.end());
    return std::isfinite(nearest[samples * 3 / 4]) ? nearest[samples * 3 / 4] * 1.6f : 0.01f;
}


GeometryView viewOf(const GeometryData& data) {
    return {data.primitive, data.positions, data.normals, data.colors, data.texcoords, data.indices, data.pointSize, data.texcoordsFromBottom};
}

}

// The data moves into shared ownership first, because the geometry stores views of its arrays and
// not copies.
Geometry::Geometry(GeometryData data) : Geometry(std::make_shared<const GeometryData>(std::move(data))) {}
Geometry::Geometry(std::shared_ptr<const GeometryData> data) : Geometry(viewOf(*data), data) {}

// `owner` keeps the memory behind the views alive as long as the geometry. A cloud without a point
// size gets one from its spacing.
Geometry::Geometry(const GeometryView& data, std::shared_ptr<const void> owner) : owner_(std::move(owner)), data_(data), bounds_(boundsOf(data_.positions)) {
    if (data_.primitive == Primitive::Points && data_.pointSize <= 0) data_.pointSize = spacing(data_.positions, bounds_);
}

Geometry::~Geometry() = default;

// --- hit tests ---

/// A hierarchy of boxes. Each inner box is split at the median along the longest side of its centres.
struct Geometry::Tree {
    struct Branch {
        Vector3f low, high;
        // The children lie side by side, so one index finds both.
        uint32_t first, count;  ///< elements; count 0 marks an inner box with children at `first` and `first + 1`
    };
    std::vector<Branch> branches;
    std::vector<uint32_t> elements;
};

namespace {
constexpr uint32_t leafSize = 8;
}

void Geometry::prepareHits() const {
    // Hit tests may come from several threads: one builds the tree, the others wait, and
    // afterwards it isn't changed.
    std::call_once(treeMade_, [&] {
        auto tree = std::make_unique<Tree>();
        const size_t count = numElements();
        const bool points = data_.primitive == Primitive::Points;
        std::vector<Box> boxes(count);
        // Twice the middle, which is enough for comparing. An element without a finite corner has
        // an empty box and sorts as 0.
        auto middle = [&](uint32_t element, int axis) { return boxes[element].empty() ? 0 : boxes[element].low[axis] + boxes[element].high[axis]; };
        parallelFor(count, [&](size_t i) {
            for (int k = 0; k < (points ? 1 : 3); ++k) {
                const Vector3f p = position(points ? i : data_.indices[i * 3 + k]);
                // A face with one broken corner is boxed by the others.
                if (p.allFinite()) boxes[i].add(p);
            }
        }, 1 << 14);
        auto& elements = tree->elements;
        elements.resize(count);
        std::iota(elements.begin(), elements.end(), 0);

        struct Range { uint32_t branch, first, count; };
        // Returns the box around the elements and also collects their centres in `centerBox`,
        // which picks the axis to split.
        auto fit = [&](const Range& range, Box& centerBox) {
            Box box;
            for (uint32_t k = range.first; k < range.first + range.count; ++k)
                box.add(boxes[elements[k]]), centerBox.add(boxes[elements[k]].center());
            return box;
        };
        // Splits `range` and returns the halves, whose boxes follow at the end of `branches`.
        auto split = [&](std::vector<Tree::Branch>& branches, Range range) -> std::optional<std::array<Range, 2>> {
            Box centerBox;
            const Box box = fit(range, centerBox);
            // Entered as a leaf for now; a split below overwrites the element range with the
            // children's index.
            branches[range.branch] = {box.low, box.high, range.first, range.count};
            if (range.count <= leafSize) return {};
            int axis;
            (centerBox.high - centerBox.low).maxCoeff(&axis);
            const uint32_t half = range.count / 2;
            auto begin = elements.begin() + range.first;
            // Partial sorting puts the smaller half in front without ordering it further. Halving
            // by count rather than by place keeps the depth logarithmic even if many centres
            // coincide.
            std::nth_element(begin, begin + half, begin + range.count,
                             [&](uint32_t a, uint32_t b) { return middle(a, axis) < middle(b, axis); });
            // Held as an index, since the resize below may move the branches.
            const uint32_t child = uint32_t(branches.size());
            branches[range.branch].first = child, branches[range.branch].count = 0;
            branches.resize(child + 2);
            return std::array{Range{child, range.first, half}, Range{child + 1, range.first + half, range.count - half}};
        };

        // The top of the tree level by level with all cores, then each subtree on one.
        tree->branches.resize(1);
        std::vector<Range> open{{0, 0, uint32_t(count)}};
        // Six levels give up to 64 ranges. Above 100,000 elements these still hold more than 1,500
        // each, far over a leaf, so the split inside always returns halves.
        for (int level = 0; level < 6 && count > 100'000; ++level) {
            std::vector<Range> next(open.size() * 2);
            const uint32_t child = uint32_t(tree->branches.size());
            // Space for the whole level is made before the threads start; they then write to
            // separate branches, and `branches` doesn't move under them.
            tree->branches.resize(child + next.size());
            parallelFor(open.size(), [&](size_t i) {
                // `split` appends to the vector it gets, so it works on a private one. Its local
                // child numbers are then replaced by the places reserved above.
                std::vector<Tree::Branch> own(1);
                auto halves = split(own, {0, open[i].first, open[i].count});
                for (int k = 0; k < 2; ++k) next[i * 2 + k] = (*halves)[k], next[i * 2 + k].branch = uint32_t(child + i * 2 + k);
                own[0].first = uint32_t(child + i * 2);
                tree->branches[open[i].branch] = own[0];
            });
            open = std::move(next);
        }
        std::vector<std::vector<Tree::Branch>> subtrees(open.size());
        parallelFor(open.size(), [&](size_t i) {
            subtrees[i].resize(1);
            // Ranges of different subtrees don't overlap, so the threads reorder separate
            // stretches of `elements`.
            std::vector<Range> stack{{0, open[i].first, open[i].count}};
            while (!stack.empty()) {
                const Range range = stack.back();
                stack.pop_back();
                if (auto halves = split(subtrees[i], range)) stack.insert(stack.end(), halves->begin(), halves->end());
            }
        });
        boxes = {};
        size_t all = tree->branches.size();
        for (const auto& subtree : subtrees) all += subtree.size();
        tree->branches.reserve(all);
        for (size_t i = 0; i < open.size(); ++i) {
            // A subtree's number 1 lands at the present end: with 127 branches in the tree the
            // shift is 126, and child 1 becomes 127.
            const uint32_t shift = uint32_t(tree->branches.size()) - 1;  // the subtree's root is there already
            // Leaves keep their `first`, which counts elements and not branches.
            for (auto& branch : subtrees[i]) if (!branch.count && count) branch.first += shift;
            tree->branches[open[i].branch] = subtrees[i][0];
            tree->branches.insert(tree->branches.end(), subtrees[i].begin() + 1, subtrees[i].end());
            subtrees[i] = {};
        }
        tree_ = std::move(tree);
    });
}

// Finds the nearest hit before `limit`. Distances are multiples of the direction's length, so they
// are metres just for a unit direction. For points, `pointAngle` widens the reach with distance
// and `pointRadius` adds a fixed amount.
std::optional<GeometryHit> Geometry::hit(const Ray& ray, bool bothSides, float limit, float pointAngle, float pointRadius) const {
    if (!numElements() || !ray.direction.allFinite() || ray.direction.isZero()) return {};
    prepareHits();
    const bool points = data_.primitive == Primitive::Points;
    const Vector3f o = ray.origin, d = ray.direction;
    // Axes with a zero component give infinity here and are handled apart below.
    const Vector3f inverse = d.cwiseInverse();
    const float length = d.norm();
    GeometryHit best{limit, {}, Vector3f::Zero(), 0};
    bool found = false;
    // Each box taken off puts at most two back, so the stack grows by one a level. Halving 32-bit
    // counts down to 8 takes about 30 levels, well within 96.
    uint32_t stack[96];
    int top = 0;
    stack[top++] = 0;
    while (top) {
        const Tree::Branch& branch = tree_->branches[stack[--top]];
        // Points are thickened by the radius at the box's far end.
        const float far = ((branch.low + branch.high) / 2 - o).norm() + (branch.high - branch.low).norm() / 2;
        const float grow = points ? far * pointAngle + pointRadius : 0;
        // Narrows the stretch of the ray inside the box, axis by axis. It ends at the best hit so
        // far, so boxes behind that are skipped.
        float enter = 0, leave = best.distance;
        for (int k = 0; k < 3; ++k) {
            if (d[k] == 0) {
                // A ray parallel to these two sides either runs between them all the way or misses
                // the box.
                if (o[k] < branch.low[k] - grow || o[k] > branch.high[k] + grow) enter = INFINITY;
                continue;
            }
            const float a = (branch.low[k] - grow - o[k]) * inverse[k], b = (branch.high[k] + grow - o[k]) * inverse[k];
            enter = std::max(enter, std::min(a, b)), leave = std::min(leave, std::max(a, b));
        }
        if (!(enter <= leave)) continue;
        if (!branch.count) {
            stack[top++] = branch.first, stack[top++] = branch.first + 1;
            continue;
        }
        for (uint32_t k = branch.first; k < branch.first + branch.count; ++k) {
            const uint32_t element = tree_->elements[k];
            if (points) {
                const Vector3f p = position(element);
                // The place on the ray closest to the point, in multiples of the direction.
                const float t = (p - o).dot(d) / (length * length);
                if (t <= 0 || t >= best.distance) continue;
                // The allowed gap widens like a cone: with an angle of 0.01 and no radius, a point
                // 3 m away may lie 3 cm off the ray. Among the points within reach the nearest
                // along the ray wins, not the best centred.
                if ((o + d * t - p).norm() > t * length * pointAngle + pointRadius) continue;
                best = {t, p, Vector3f::Zero(), element}, found = true;
                continue;
            }
            const uint32_t* corner = &data_.indices[size_t(element) * 3];
            const Vector3f a = position(corner[0]), e1 = position(corner[1]) - a, e2 = position(corner[2]) - a;
            const Vector3f p = d.cross(e2);
            const float det = e1.dot(p);
            // Zero means that the face is edge-on or has no area. Negative means that the ray
            // meets its back, the side from which the corners run clockwise.
            if (det == 0 || (det < 0 && !bothSides)) continue;
            const Vector3f s = o - a, q = s.cross(e1);
            // `u` and `v` are the weights of the second and third corner; the hit lies inside if
            // neither is negative and their sum is at most 1.
            const float u = s.dot(p) / det, v = d.dot(q) / det, t = e2.dot(q) / det;
            if (u >= 0 && v >= 0 && u + v <= 1 && t > 0 && t < best.distance) {
                Vector3f normal = e1.cross(e2).normalized();
                // The normal is turned against the ray, so a hit on the back also gives one that
                // faces the viewer.
                best = {t, o + d * t, normal.dot(d) > 0 ? Vector3f(-normal) : normal, element}, found = true;
            }
        }
    }
    if (!found) return {};
    return best;
}

// --- a draft for moving pictures ---

CoarseGeometry coarser(const Geometry& mesh, size_t faces) {
    // Merges the vertices that fall into one cell of a cubic grid and drops the faces that
    // collapse. `faces` is a goal, not a limit, since the cell size follows from an estimate.
    const GeometryView& data = mesh.data();
    const size_t count = mesh.numElements();
    std::vector<double> areas(count / 4096 + 1);
    parallelFor(areas.size(), [&](size_t part) {
        for (size_t f = part * 4096; f < std::min(count, (part + 1) * 4096); ++f) {
            const Vector3f a = mesh.position(data.indices[f * 3]);
            const float area = (mesh.position(data.indices[f * 3 + 1]) - a).cross(mesh.position(data.indices[f * 3 + 2]) - a).norm() / 2;
            // One face with broken corners would otherwise make the whole sum useless.
            if (std::isfinite(area)) areas[part] += area;
        }
    });
    // A surface crosses about area / cell² cells, so 10 square metres and 20,000 faces give
    // sqrt(20 / 20,000), about 3.2 cm. The lower bound allows at most about a million cells along
    // an axis, which fits the 21 bits used below.
    const double area = std::accumulate(areas.begin(), areas.end(), 0.);
    // One vertex for each cell that the surface crosses, and two faces a vertex.
    const float cell = std::max(float(std::sqrt(2 * area / double(std::max<size_t>(faces, 1)))), mesh.bounds().radius() / 500'000);

    // Vertices of one cell share a place. Each chart of the texture that meets there keeps a vertex of its own.
    struct Slot { uint64_t place = UINT64_MAX; uint32_t chart = 0, vertex = 0; };
    const size_t vertices = mesh.numVertices();
    // A power of two lets a mask replace the remainder. At least twice as many slots as vertices
    // means that the search below meets a free one.
    size_t size = 1;
    while (size < vertices * 2) size *= 2;
    std::vector<Slot> slots(size);
    GeometryData draft;
    draft.texcoordsFromBottom = data.texcoordsFromBottom;
    std::vector<uint32_t> target(vertices), share;
    std::vector<uint64_t> places;   // of the draft's vertices
    for (size_t i = 0; i < vertices; ++i) {
        uint64_t place = 0;
        for (int k = 0; k < 3; ++k) {
            const float along = (data.positions[i * 3 + k] - mesh.bounds().low[k]) / cell;
            // Three cell numbers of 21 bits fill 63, so no place equals the mark of a free slot.
            // Negative and NaN coordinates go to cell 0, and large ones stop at two million.
            place = place << 21 | uint64_t(along > 0 ? std::min(along, 2e6f) : 0);
        }
        // Squares of 1/32 of the texture tell charts apart: 0.5 and 0.25 give 16 and 8, combined
        // to 4104. Merging vertices from distant squares would smear the picture between them
        // across a face.
        const uint32_t chart = data.texcoords.empty() ? 0 : uint32_t(int(data.texcoords[i * 2] * 32) << 8 ^ int(data.texcoords[i * 2 + 1] * 32));
        uint64_t hash = (place ^ uint64_t(chart) << 40) * 0x9E3779B97F4A7C15ull;
        // A slot taken by another pair sends the search to the next one, around the end if need
        // be.
        for (size_t at = (hash ^ hash >> 32) & (size - 1);; at = (at + 1) & (size - 1)) {
            Slot& slot = slots[at];
            if (slot.place == UINT64_MAX) {
                // The first vertex of a cell and chart lends its position, normal, colour and
                // texture place unchanged; later ones just refer to it. The test below then
                // matches the slot just filled.
                slot = {place, chart, uint32_t(places.size())};
                places.push_back(place);
                draft.positions.insert(draft.positions.end(), &data.positions[i * 3], &data.positions[i * 3] + 3);
                if (!data.normals.empty()) draft.normals.push_back(data.normals[i]);
                if (!data.colors.empty()) draft.colors.push_back(data.colors[i]);
                if (!data.texcoords.empty()) draft.texcoords.insert(draft.texcoords.end(), &data.texcoords[i * 2], &data.texcoords[i * 2] + 2);
            }
            if (slot.place == place && slot.chart == chart) { target[i] = slot.vertex; break; }
        }
    }
    if (!data.texcoords.empty()) {   // no gaps between charts
        std::vector<uint32_t> order(places.size());
        std::iota(order.begin(), order.end(), 0);
        // Brings vertices of one cell together, lowest number first. Copying from the predecessor
        // then passes the first one's position along the whole group.
        std::sort(order.begin(), order.end(), [&](uint32_t a, uint32_t b) { return std::pair(places[a], a) < std::pair(places[b], b); });
        for (size_t i = 1; i < order.size(); ++i)
            if (places[order[i]] == places[order[i - 1]]) std::copy_n(&draft.positions[order[i - 1] * 3], 3, &draft.positions[order[i] * 3]);
    }
    for (size_t f = 0; f < count; ++f) {
        uint32_t corner[3];
        for (int k = 0; k < 3; ++k) corner[k] = target[data.indices[f * 3 + k]];
        // Compares cells, not vertices: corners from different charts of one cell now share a
        // position, and the face between them has no area.
        if (places[corner[0]] == places[corner[1]] || places[corner[1]] == places[corner[2]] || places[corner[2]] == places[corner[0]]) continue;
        draft.indices.insert(draft.indices.end(), corner, corner + 3);
    }
    return {std::make_shared<const Geometry>(std::move(draft)), cell};
}

// --- normals ---

std::vector<uint32_t> smoothNormals(const std::vector<float>& positions, const std::vector<uint32_t>& indices,
                                    bool joinSamePlace) {
    // Sums, for each vertex, the cross products of its faces, weighted by their angle at that
    // corner, and packs the unit result. With `joinSamePlace`, vertices at equal positions get one
    // common normal, which hides seams where a mesh repeats its vertices.
    const size_t vertices = positions.size() / 3, faces = indices.size() / 3;
    auto position = [&](size_t i) { return Vector3f(Eigen::Map<const Vector3f>(&positions[i * 3])); };

    // The first vertex at each place stands for all of them.
    std::vector<uint32_t> owner;
    if (joinSamePlace) {
        size_t size = 1;
        while (size < vertices * 2) size *= 2;
        std::vector<std::atomic<uint32_t>> slots(size);
        owner.resize(vertices);
        parallelFor(size, [&](size_t i) { slots[i].store(UINT32_MAX, std::memory_order_relaxed); }, 1 << 16);
        auto slotOf = [&](size_t i) {
            uint64_t hash = 0;
            for (int k = 0; k < 3; ++k) {
                // Adding zero turns -0 into +0. The two compare equal but differ in their bits,
                // and would otherwise hash to different slots.
                const float coordinate = positions[i * 3 + k] + 0.f;  // one zero
                uint32_t bits;
                std::memcpy(&bits, &coordinate, 4);
                hash = (hash ^ bits) * 0x9E3779B97F4A7C15ull;
                hash ^= hash >> 29;
            }
            return size_t(hash) & (size - 1);
        };
        auto same = [&](size_t a, size_t b) { return std::equal(&positions[a * 3], &positions[a * 3] + 3, &positions[b * 3]); };
        parallelFor(vertices, [&](size_t i) {
            for (size_t slot = slotOf(i);; slot = (slot + 1) & (size - 1)) {
                uint32_t there = slots[slot].load();
                // If another thread takes the slot first, the failed exchange puts its vertex into
                // `there`, and the line below compares with that one.
                if (there == UINT32_MAX && slots[slot].compare_exchange_strong(there, uint32_t(i))) there = uint32_t(i);
                // The test for the vertex itself comes first because NaN doesn't equal itself, and
                // such a vertex would search on. `owner` holds the slot's number until the next
                // loop swaps it for the vertex found there.
                if (there == i || same(there, i)) { owner[i] = uint32_t(slot); break; }
            }
        }, 1 << 14);
        // Which of several equal vertices won may vary between runs; the sums don't, since the
        // winner gathers the corners of them all in the same order.
        parallelFor(vertices, [&](size_t i) { owner[i] = slots[owner[i]].load(); }, 1 << 14);
    }
    auto ownerOf = [&](uint32_t vertex) { return joinSamePlace ? owner[vertex] : vertex; };

    // Faces around each vertex, so that every vertex sums its own.
    std::vector<uint32_t> start(vertices + 1);
    // Counts are stored one place further on, so that the running sum turns them into beginnings:
    // 2, 0 and 3 corners give 0, 2, 2, 5.
    for (uint32_t index : indices) ++start[ownerOf(index) + 1];
    std::partial_sum(start.begin(), start.end(), start.begin());
    // `fill` is a moving copy of the beginnings; `start` itself is still needed to find each
    // vertex's range.
    std::vector<uint32_t> corners(indices.size()), fill(start.begin(), start.end() - 1);
    for (size_t c = 0; c < faces * 3; ++c) corners[fill[ownerOf(indices[c])]++] = uint32_t(c);

    std::vector<uint32_t> normals(vertices);
    parallelFor(vertices, [&](size_t i) {
        if (ownerOf(uint32_t(i)) != i) return;
        Vector3f sum = Vector3f::Zero();
        for (uint32_t k = start[i]; k < start[i + 1]; ++k) {
            // Corner 7 belongs to the face that starts at 6; the next two in order are 8 and 6,
            // which keeps the winding and so the normal's side.
            const uint32_t corner = corners[k], face = corner / 3 * 3;
            const Vector3f a = position(indices[corner]);
            const Vector3f e1 = position(indices[face + (corner + 1) % 3]) - a, e2 = position(indices[face + (corner + 2) % 3]) - a;
            const Vector3f cross = e1.cross(e2);
            const float lengths = e1.norm() * e2.norm();
            // The cross product's length is twice the area, and divided by the edges it is the
            // sine of the angle. A right angle therefore counts fully and one of 30 degrees by
            // 0.71, which tames thin corners. Edges without length are passed over.
            if (lengths > 0) sum += cross * std::sqrt(std::min(1.f, cross.norm() / lengths));
        }
        const float length = sum.norm();
        // Vertices without faces, or whose faces cancel out, point up instead of dividing by zero.
        normals[i] = packNormal(length > 0 ? Vector3f(sum / length) : Vector3f(0, 1, 0));
    }, 1 << 12);
    // Runs after the owners are done: it reads their entries and writes just the others.
    if (joinSamePlace) parallelFor(vertices, [&](size_t i) { if (owner[i] != i) normals[i] = normals[owner[i]]; }, 1 << 14);
    return normals;
}

// --- texture ---

GeometryPtr wireGeometry(const std::vector<float>& positions, const std::vector<uint32_t>& indices) {
    // Shared vertices can't serve here, because one may be the first corner of one face and the
    // second of another. Every corner gets its own vertex, coloured red, green or blue by its
    // turn; blended over a face, one of the three parts falls to zero along each edge. The normals
    // come from the shared vertices, so shading stays smooth.
    const std::vector<uint32_t> normals = smoothNormals(positions, indices, false);
    const uint32_t corners[] = {packColor(1, 0, 0), packColor(0, 1, 0), packColor(0, 0, 1)};
    GeometryData data;
    data.positions.resize(indices.size() * 3), data.normals.resize(indices.size());
    data.colors.resize(indices.size()), data.indices.resize(indices.size());
    for (size_t i = 0; i < indices.size(); ++i) {
        std::copy_n(&positions[size_t(indices[i]) * 3], 3, &data.positions[i * 3]);
        data.normals[i] = normals[indices[i]], data.colors[i] = corners[i % 3], data.indices[i] = uint32_t(i);
    }
    return std::make_shared<Geometry>(std::move(data));
}

Texture::Texture(Pixels8 image, int mipmaps) : width_(std::max(1, image.width)), height_(std::max(1, image.height)) {
    // An empty image becomes opaque white, at least one pixel in size; other images are brought to
    // four channels, which the averaging below expects.
    Pixels8 first = image.empty() ? Pixels8(width_, height_, 4, 255) : image.channels == 4 ? std::move(image) : withChannels(image, 4);
    levels_.push_back(std::move(first));
    // Halves until `mipmaps` levels exist or one pixel is left: 5 by 3 goes to 2 by 1 and then 1
    // by 1.
    while (int(levels_.size()) < mipmaps && (levels_.back().width > 1 || levels_.back().height > 1)) {
        const Pixels8& big = levels_.back();
        Pixels8 small(std::max(1, big.width / 2), std::max(1, big.height / 2), 4);
        parallelFor(size_t(small.height), [&](size_t y) {
            // With a height of 1 both rows are the same one, so nothing is read past the end.
            const uint8_t* upper = big.row(std::min(int(y) * 2, big.height - 1));
            const uint8_t* lower = big.row(std::min(int(y) * 2 + 1, big.height - 1));
            uint8_t* to = small.row(int(y));
            // A width of 1 has no right neighbour, so the pixel is counted twice. In the sum below
            // the added 2 rounds to nearest: 10, 11, 11 and 13 give 47 / 4, so 11.
            const int step = big.width > 1 ? 4 : 0;
            for (int x = 0; x < small.width; ++x, upper += 8, lower += 8, to += 4)
                for (int c = 0; c < 4; ++c) to[c] = uint8_t((upper[c] + upper[c + step] + lower[c] + lower[c + step] + 2) / 4);
        }, 64);
        // May move the levels, so `big` mustn't be used after this.
        levels_.push_back(std::move(small));
    }
}

}
