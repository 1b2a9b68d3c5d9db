// The scene's surface as a mesh.
#include "core/base/Parallel.h"
#include "platform/ar/simulated/rays.h"

#include <algorithm>
#include <array>

namespace ar {
using Eigen::Vector3f;

// Blocks of the grid are worked out in parallel, each into its own part, and are joined afterwards
// in block order, so the mesh doesn't depend on which thread finished first. Positive distances
// are air; zero and below count as solid.
SimpleObjMesh SimulatedScene::surface(float spacing, const Eigen::AlignedBox3f& region) const {
    // One vertex in every grid cell that the surface crosses, moved onto the surface;
    // one quad for every grid edge that crosses it.
    constexpr int block = 15, samples = block + 1;
    Eigen::AlignedBox3f box = region.isEmpty() ? bounds() : region;
    // Starting 0.63 of a cell below the box puts a surface that lies exactly on its lower face
    // between two samples instead of on one.
    Vector3f origin = box.min() - Vector3f::Constant(0.63f * spacing);
    // Counted in cells, with one to spare. A box 1 wide at spacing 0.1 gives ceil(10.63) + 1 = 12
    // cells, which round up to one block of 15.
    Eigen::Vector3i size = ((box.max() - origin) / spacing).array().ceil().cast<int>() + 1;
    Eigen::Vector3i blocks = (size.array() + block - 1) / block;

    struct Part {
        std::vector<std::pair<uint64_t, Vector3f>> vertices;   // by cell
        std::vector<std::array<uint64_t, 4>> quads;
    };
    std::vector<Part> parts(size_t(blocks.prod()));
    // Each coordinate has 21 bits, so it must be from 0 to 2097151; a negative one would spill
    // into the others.
    auto key = [](int x, int y, int z) { return uint64_t(z) << 42 | uint64_t(y) << 21 | uint64_t(x); };
    parallelFor(parts.size(), [&](size_t b) {
        // x runs fastest. With 4 by 3 by 2 blocks, b = 17 is block (1, 1, 1), whose first cell is
        // (15, 15, 15).
        Eigen::Vector3i first = Eigen::Vector3i(int(b) % blocks.x(), int(b) / blocks.x() % blocks.y(), int(b) / blocks.x() / blocks.y()) * block;
        Vector3f middle = origin + spacing * (first.cast<float>() + Vector3f::Constant(block / 2.f));
        // Half the diagonal of a cube is 0.866 of its side, so this covers the block from its
        // middle, plus one cell.
        const float reach = spacing * block * 0.87f + spacing;
        // Blended solids lower the distance by a quarter of their blend at most.
        std::vector<uint16_t> list;
        // Only solids that can matter in this block are kept, which spares the sampling below most
        // of its work. Their indices must fit 16 bits. Solid 0 is not listed, as sample() adds it
        // to every value.
        for (size_t s = walls; s < solids_.size(); ++s)
            if (solidDistanceAt(s, middle) < reach + solids_[s].blend) list.push_back(uint16_t(s));
        if (list.empty() && solidDistanceAt(0, middle) > reach) return;

        // Takes the points in groups of the lane count. The last group is filled up by repeating
        // the last point, and the results of the repeats are dropped.
        auto sample = [&](const std::vector<Vector3f>& points) {
            std::vector<float> values(points.size());
            for (size_t i = 0; i < points.size(); i += lanes) {
                Lane x, y, z, d;
                alignas(64) int nearest[lanes] = {};
                for (int k = 0; k < lanes; ++k) {
                    const Vector3f& p = points[std::min(i + size_t(k), points.size() - 1)];
                    x.v[k] = p.x(), y.v[k] = p.y(), z.v[k] = p.z();
                }
                distancesOf(solids_.data(), list.data(), int(list.size()), x, y, z, d, nearest);
                for (size_t k = 0; k < lanes && i + k < points.size(); ++k) values[i + k] = std::min(d.v[k], solidDistanceAt(0, points[i + k]));
            }
            return values;
        };
        std::vector<Vector3f> points;
        points.reserve(samples * samples * samples);
        for (int z = 0; z < samples; ++z)
            for (int y = 0; y < samples; ++y)
                for (int x = 0; x < samples; ++x) points.push_back(origin + spacing * (first + Eigen::Vector3i(x, y, z)).cast<float>());
        std::vector<float> d = sample(points);
        // Must match the order in which the points were pushed: (1, 2, 3) is at (3 * 16 + 2) * 16
        // + 1 = 801.
        auto at = [&](int x, int y, int z) { return (size_t(z) * samples + size_t(y)) * samples + size_t(x); };

        std::vector<Vector3f> found;
        std::vector<uint64_t> cells;
        for (int z = 0; z < block; ++z)
            for (int y = 0; y < block; ++y)
                for (int x = 0; x < block; ++x) {
                    Vector3f sum = Vector3f::Zero();
                    int crossings = 0;
                    for (int corner = 0; corner < 8; ++corner)
                        for (int k = 0; k < 3; ++k) {
                            // Bits 0, 1 and 2 of a corner are its x, y and z. Going only from a
                            // clear bit to a set one visits each of the 12 edges once: corner 5
                            // has just the edge along y, to corner 7.
                            if (corner >> k & 1) continue;
                            int other = corner | 1 << k;
                            size_t i = at(x + (corner & 1), y + (corner >> 1 & 1), z + (corner >> 2)), j = at(x + (other & 1), y + (other >> 1 & 1), z + (other >> 2));
                            if ((d[i] > 0) == (d[j] > 0)) continue;
                            // The signs differ here, so the divisor can't be zero. Distances 0.03
                            // and -0.01 cross at 0.03 / 0.04 = 0.75 of the edge.
                            sum += points[i] + (points[j] - points[i]) * (d[i] / (d[i] - d[j])), ++crossings;
                        }
                    if (!crossings) continue;
                    found.push_back(sum / float(crossings)), cells.push_back(key(first.x() + x, first.y() + y, first.z() + z));
                }
        // Onto the surface by its gradient.
        for (int step = 0; step < 4 && !found.empty(); ++step) {
            const float e = spacing * 0.05f;
            std::vector<Vector3f> probes;
            for (const Vector3f& p : found) {
                // Seven probes for each point: itself, then a step forward and back along x, y and
                // z. The reading below relies on this order.
                probes.push_back(p);
                for (int k = 0; k < 3; ++k) probes.push_back(p + Vector3f::Unit(k) * e), probes.push_back(p - Vector3f::Unit(k) * e);
            }
            std::vector<float> v = sample(probes);
            for (size_t i = 0; i < found.size(); ++i) {
                const float* w = &v[i * 7];
                Vector3f gradient(w[1] - w[2], w[3] - w[4], w[5] - w[6]);
                float length = gradient.norm() / (2 * e);
                // Dividing by the slope corrects for distances that grow too slowly: 0.02 at slope
                // 0.8 moves the point 0.025. Where the slope is nearly flat its direction means
                // little and the point stays; elsewhere half a cell is the most it may move in one
                // step.
                if (length > 0.3f) found[i] -= gradient.normalized() * std::clamp(w[0] / length, -spacing * 0.5f, spacing * 0.5f);
            }
        }
        for (size_t i = 0; i < found.size(); ++i) parts[b].vertices.push_back({cells[i], found[i]});
        for (int z = 0; z < block; ++z)
            for (int y = 0; y < block; ++y)
                for (int x = 0; x < block; ++x) {
                    bool air = d[at(x, y, z)] > 0;
                    Eigen::Vector3i c = first + Eigen::Vector3i(x, y, z);
                    // Makes the quad around the edge that leaves c along axis k, if its ends
                    // differ. A block handles only edges that start in its own cells, so an edge
                    // on a shared border isn't made twice.
                    auto edge = [&](bool beyond, int k) {
                        if (air == beyond) return;
                        int i = (k + 1) % 3, j = (k + 2) % 3;
                        // On the lower border of the grid some of the four cells would have index
                        // -1, which key() can't hold.
                        if (c[i] == 0 || c[j] == 0) return;
                        auto cellAt = [&](int a, int e) {
                            Eigen::Vector3i n = c;
                            n[i] -= a, n[j] -= e;
                            return key(n.x(), n.y(), n.z());
                        };
                        // The cells go round the edge counterclockwise as seen from its far end.
                        // Swapping two opposite ones reverses that, so the quad faces the air in
                        // both cases.
                        std::array<uint64_t, 4> quad{cellAt(1, 1), cellAt(0, 1), cellAt(0, 0), cellAt(1, 0)};
                        if (air) std::swap(quad[1], quad[3]);
                        parts[b].quads.push_back(quad);
                    };
                    edge(d[at(x + 1, y, z)] > 0, 0);
                    edge(d[at(x, y + 1, z)] > 0, 1);
                    edge(d[at(x, y, z + 1)] > 0, 2);
                }
    });

    SimpleObjMesh mesh;
    // Quads name cells, which may lie in a neighbouring block, so vertices can be numbered only
    // once all parts are there.
    std::vector<std::pair<uint64_t, uint32_t>> numbers;
    for (const Part& part : parts)
        for (const auto& [cell, point] : part.vertices) {
            numbers.push_back({cell, uint32_t(mesh.numVertices())});
            mesh.positions.insert(mesh.positions.end(), point.data(), point.data() + 3);
        }
    std::sort(numbers.begin(), numbers.end());
    auto number = [&](uint64_t cell) {
        // 0 is the lowest vertex number, so the search lands on the cell's own entry if it has
        // one.
        auto found = std::lower_bound(numbers.begin(), numbers.end(), std::pair{cell, 0u});
        return found != numbers.end() && found->first == cell ? found->second : ~0u;
    };
    auto point = [&](uint32_t v) { return Vector3f(&mesh.positions[size_t(v) * 3]); };
    for (const Part& part : parts)
        for (const auto& quad : part.quads) {
            uint32_t v[4];
            for (int k = 0; k < 4; ++k) v[k] = number(quad[size_t(k)]);
            // A cell without a vertex, as in a block that was skipped, drops the whole quad, so
            // ~0u never becomes an index.
            if (std::count(v, v + 4, ~0u)) continue;
            // Cut along the shorter diagonal.
            int turned = (point(v[0]) - point(v[2])).norm() > (point(v[1]) - point(v[3])).norm();
            // Unturned, the triangles are 0 1 2 and 0 2 3; turned by one they are 1 2 3 and 1 3 0,
            // cut the other way but still facing the same side.
            for (int k : {0, 1, 2, 0, 2, 3}) mesh.indices.push_back(v[(k + turned) % 4]);
        }
    return mesh;
}

}
