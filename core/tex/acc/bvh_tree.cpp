#include "core/tex/acc/bvh_tree.h"

#include "core/base/Parallel.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <cmath>
#include <limits>
#include <tbb/concurrent_vector.h>
#include <tbb/parallel_for_each.h>

namespace acc {
namespace {

using Box = Eigen::AlignedBox3f;

constexpr uint32_t leafSize = 4;
constexpr int bins = 16;
constexpr int steepest = 24;  // levels after which nodes are halved by count, which bounds the depth
constexpr float tolerance = 0.001f;  // how far outside a triangle still counts, so that rays can't slip between two

float surface(const Box& box) {
    if (box.isEmpty()) return 0;
    Eigen::Vector3f size = box.sizes();
    return size.x() * size.y() + size.y() * size.z() + size.z() * size.x();
}

struct Range {
    uint32_t begin, end;
    Box box;
    uint32_t size() const { return end - begin; }
};

}

// Splits where the surface-area heuristic expects the least work, until a leaf's worth is left.
class BVHTree::Builder {
public:
    struct Item {
        Box box;
        uint32_t face;
    };
    std::vector<Item> items;
    tbb::concurrent_vector<Node> nodes;

    void build(uint32_t node, const Range& whole, int level = 0) {
        std::vector<Range> children{whole};
        while (children.size() < 4) {
            auto largest = std::max_element(children.begin(), children.end(), [](const Range& a, const Range& b) {
                return a.size() * (a.size() > leafSize) < b.size() * (b.size() > leafSize);
            });
            if (largest->size() <= leafSize) break;
            auto [left, right] = split(*largest, level < steepest);
            *largest = left;
            children.push_back(right);
        }

        Node filled{};
        for (size_t k = 0; k < 4; ++k)
            for (size_t axis = 0; axis < 3; ++axis) {
                bool used = k < children.size();
                filled.bounds[axis][k] = used ? children[k].box.min()[Eigen::Index(axis)] : std::numeric_limits<float>::infinity();
                filled.bounds[axis + 3][k] = used ? children[k].box.max()[Eigen::Index(axis)] : -std::numeric_limits<float>::infinity();
            }
        std::vector<size_t> inner;
        for (size_t k = 0; k < children.size(); ++k) {
            bool leaf = children[k].size() <= leafSize;
            if (!leaf) inner.push_back(k);
            filled.count[k] = leaf ? children[k].size() : 0;
            filled.first[k] = leaf ? children[k].begin : uint32_t(nodes.grow_by(1) - nodes.begin());
        }
        nodes[node] = filled;
        auto descend = [&](size_t k) { build(filled.first[k], children[k], level + 1); };
        if (whole.size() > 4096) tbb::parallel_for_each(inner.begin(), inner.end(), descend);
        else std::for_each(inner.begin(), inner.end(), descend);
    }

private:
    std::pair<Range, Range> split(const Range& range, bool byCost) {
        Box centres;
        for (uint32_t i = range.begin; i < range.end; ++i) centres.extend(items[i].box.center());
        Eigen::Index axis = 0;
        int best = 0;
        float least = std::numeric_limits<float>::infinity();
        auto binOf = [&](const Item& item, Eigen::Index a) {
            return std::min(int((item.box.center()[a] - centres.min()[a]) / centres.sizes()[a] * bins), bins - 1);
        };
        for (Eigen::Index a = 0; byCost && a < 3; ++a) {
            if (!(centres.sizes()[a] > 0)) continue;
            std::array<Box, bins> boxes;
            std::array<uint32_t, bins> counts{};
            for (uint32_t i = range.begin; i < range.end; ++i) {
                int bin = binOf(items[i], a);
                boxes[size_t(bin)].extend(items[i].box), ++counts[size_t(bin)];
            }
            std::array<float, bins> above;
            Box box;
            uint32_t count = 0;
            for (int b = bins - 1; b > 0; --b)
                box.extend(boxes[size_t(b)]), count += counts[size_t(b)], above[size_t(b)] = surface(box) * float(count);
            box.setEmpty(), count = 0;
            for (int b = 1; b < bins; ++b) {
                box.extend(boxes[size_t(b - 1)]), count += counts[size_t(b - 1)];
                float cost = surface(box) * float(count) + above[size_t(b)];
                if (cost < least) least = cost, axis = a, best = b;
            }
        }
        auto begin = items.begin() + range.begin, end = items.begin() + range.end, middle = begin;
        if (best) middle = std::partition(begin, end, [&](const Item& item) { return binOf(item, axis) < best; });
        if (middle == begin || middle == end) middle = begin + range.size() / 2;  // all at one place, or too deep
        return {rangeOf(range.begin, uint32_t(middle - items.begin())), rangeOf(uint32_t(middle - items.begin()), range.end)};
    }

    Range rangeOf(uint32_t begin, uint32_t end) const {
        Range range{begin, end, {}};
        for (uint32_t i = begin; i < end; ++i) range.box.extend(items[i].box);
        return range;
    }
};

BVHTree::BVHTree(const std::vector<uint32_t>& faces, const std::vector<Eigen::Vector3f>& vertices) {
    Builder builder;
    builder.items.resize(faces.size() / 3);
    Range whole{0, uint32_t(builder.items.size()), {}};
    for (uint32_t f = 0; f < whole.end; ++f) {
        builder.items[f].face = f;
        for (size_t k = 0; k < 3; ++k) builder.items[f].box.extend(vertices[faces[3 * f + k]]);
        whole.box.extend(builder.items[f].box);
    }
    builder.nodes.grow_by(1);
    builder.build(0, whole);
    nodes_.assign(builder.nodes.begin(), builder.nodes.end());
    triangles_.resize(whole.end);
    parallelFor(triangles_.size(), [&](size_t i) {
        uint32_t f = builder.items[i].face;
        const Eigen::Vector3f& corner = vertices[faces[3 * f]];
        triangles_[i] = {corner, vertices[faces[3 * f + 1]] - corner, vertices[faces[3 * f + 2]] - corner, f};
    }, 4096);
}

template <bool any>
bool BVHTree::traverse(const Ray& ray, Hit& hit) const {
    std::array<float, 3> inverse;
    std::array<size_t, 3> nearBound, farBound;
    for (size_t axis = 0; axis < 3; ++axis) {
        float d = ray.direction[Eigen::Index(axis)];
        inverse[axis] = 1 / (std::abs(d) > 1e-20f ? d : std::copysign(1e-20f, d));
        nearBound[axis] = inverse[axis] > 0 ? axis : axis + 3;
        farBound[axis] = inverse[axis] > 0 ? axis + 3 : axis;
    }
    float nearest = ray.max_distance;
    bool found = false;

    auto testTriangle = [&](const Triangle& t) {
        Eigen::Vector3f p = ray.direction.cross(t.edge2);
        float determinant = t.edge1.dot(p);
        if (determinant == 0) return;
        Eigen::Vector3f s = ray.origin - t.corner;
        float u = s.dot(p) / determinant;
        if (!(u >= -tolerance && u <= 1 + tolerance)) return;
        Eigen::Vector3f q = s.cross(t.edge1);
        float v = ray.direction.dot(q) / determinant;
        if (!(v >= -tolerance && u + v <= 1 + tolerance)) return;
        float distance = t.edge2.dot(q) / determinant;
        if (!(distance >= ray.min_distance && distance <= nearest)) return;
        if (found && distance == nearest && t.face < hit.face) return;  // of two at one distance the later face
        found = true;
        nearest = distance;
        hit = {distance, t.face, {1 - u - v, u, v}};
    };

    std::array<std::pair<uint32_t, float>, 256> stack;  // nodes with their distance; three per level at most
    size_t waiting = 0;
    stack[waiting++] = {0, ray.min_distance};
    while (waiting) {
        auto [index, reached] = stack[--waiting];
        if (reached > nearest) continue;
        const Node& node = nodes_[index];
        Float4 entry = Float4{} + ray.min_distance, exit = Float4{} + nearest;
        for (size_t axis = 0; axis < 3; ++axis) {
            float origin = ray.origin[Eigen::Index(axis)];
            Float4 in = (node.bounds[nearBound[axis]] - origin) * inverse[axis];
            Float4 out = (node.bounds[farBound[axis]] - origin) * inverse[axis];
            entry = in > entry ? in : entry;
            exit = out < exit ? out : exit;
        }
        size_t before = waiting;
        for (size_t k = 0; k < 4; ++k) {
            if (!(entry[k] <= exit[k])) continue;
            if (!node.count[k]) {
                stack[waiting++] = {node.first[k], entry[k]};
                continue;
            }
            for (uint32_t i = 0; i < node.count[k]; ++i) testTriangle(triangles_[node.first[k] + i]);
            if (any && found) return true;
        }
        if (!any)
            std::sort(stack.begin() + before, stack.begin() + waiting, [](auto& a, auto& b) { return a.second > b.second; });
    }
    return found;
}

bool BVHTree::first_hit(const Ray& ray, Hit& hit) const { return traverse<false>(ray, hit); }

bool BVHTree::any_hit(const Ray& ray) const {
    Hit ignored;
    return traverse<true>(ray, ignored);
}

}
