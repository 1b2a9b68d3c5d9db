#include "core/meshing/Chunks.h"

#include "core/base/Parallel.h"

#include <Eigen/Core>
#include <Eigen/Geometry>
#include <algorithm>
#include <atomic>
#include <numeric>
#include <utility>

using Eigen::Vector3f;

namespace {
constexpr size_t samplesPerPart = 256;
constexpr size_t blockSize = 1 << 16;   // faces that one task handles

/// How far the tenth of the samples on either side of a cut at `middle` reaches from it, the nearer one. Next to nothing when the
/// cut would lie in a flat surface. Reorders the samples.
float roomAround(Vector3f* samples, size_t count, size_t middle, int axis) {
    auto before = [=](const Vector3f& a, const Vector3f& b) { return a[axis] < b[axis]; };
    Vector3f *cut = samples + middle, *low = cut - count / 10, *high = cut + count / 10;
    std::nth_element(samples, cut, samples + count, before);
    const float value = (*cut)[axis];
    std::nth_element(samples, low, cut, before), std::nth_element(cut, high, samples + count, before);
    return std::min(value - (*low)[axis], (*high)[axis] - value);
}

/// A tree of cuts, which a few of the faces tell.
class Cuts {
public:
    Cuts(std::vector<Vector3f> samples, size_t most, double share) : share_(share) { divide(samples.data(), samples.size(), std::max<size_t>(most, 1)); }

    uint32_t numParts = 0;
    uint32_t partAt(const Vector3f& centre) const {
        uint32_t at = 0;
        while (nodes_[at].axis >= 0) at = centre[nodes_[at].axis] < nodes_[at].value ? at + 1 : nodes_[at].behind;
        return nodes_[at].behind;
    }

private:
    struct Node {
        int axis = -1;          ///< none: a part
        float value = 0;
        uint32_t behind = 0;    ///< the node behind the cut, the one before it being the next; or the part's number
    };

    void divide(Vector3f* samples, size_t count, size_t most) {
        const size_t node = nodes_.size();
        nodes_.emplace_back();
        Eigen::AlignedBox3f box;
        for (size_t i = 0; i < count; ++i) box.extend(samples[i]);
        Eigen::Index axis = 0;
        if (count <= most || !(box.sizes().maxCoeff(&axis) > 0)) {
            nodes_[node].behind = numParts++;
            return;
        }
        const size_t middle = std::max<size_t>(size_t(share_ * double(count)), 1);
        // A cut within a floor would give all of its vertices to both sides.
        float widest = 0;
        for (int other = 0; other < 3; ++other)
            if (const float room = roomAround(samples, count, middle, other); room > widest) widest = room, axis = other;
        std::nth_element(samples, samples + middle, samples + count, [=](const Vector3f& a, const Vector3f& b) { return a[axis] < b[axis]; });
        nodes_[node] = {int(axis), samples[middle][axis], 0};
        divide(samples, middle, most);
        nodes_[node].behind = uint32_t(nodes_.size());
        divide(samples + middle, count - middle, most);
    }

    std::vector<Node> nodes_;
    double share_;
};
}

MeshParts partsOf(const SimpleObjMesh& mesh, size_t mostFaces, bool elsewhere) {
    const size_t faces = mesh.numFaces();
    MeshParts parts;
    parallelResize(parts.faces, faces);
    if (faces <= mostFaces) {
        std::iota(parts.faces.begin(), parts.faces.end(), 0);
        parts.ends = {faces};
        return parts;
    }
    auto centre = [&](size_t face) {
        auto corner = [&](size_t k) { return Vector3f::Map(&mesh.positions[3 * size_t(mesh.indices[3 * face + k])]); };
        return Vector3f(corner(0) + corner(1) + corner(2));
    };
    const size_t every = std::max<size_t>(mostFaces / samplesPerPart, 1);
    std::vector<Vector3f> samples(faces / every);
    parallelFor(samples.size(), [&](size_t i) { samples[i] = centre(i * every); }, 1 << 12);
    const Cuts cuts(std::move(samples), mostFaces / every, elsewhere ? 0.4 : 0.5);

    // Sorted by part: counted block by block, then put in their places.
    const size_t blocks = (faces + blockSize - 1) / blockSize;
    std::vector<uint32_t> partOf;
    parallelResize(partOf, faces);
    std::vector<std::vector<size_t>> places(blocks, std::vector<size_t>(cuts.numParts));
    auto forBlocks = [&](auto&& body) {
        parallelFor(blocks, [&](size_t block) { for (size_t face = block * blockSize; face < std::min(faces, (block + 1) * blockSize); ++face) body(places[block], face); });
    };
    std::vector<uint32_t> owners(mesh.numVertices());
    parts.shared.resize(mesh.numVertices());
    forBlocks([&](std::vector<size_t>& counts, size_t face) {
        const uint32_t part = partOf[face] = cuts.partAt(centre(face));
        ++counts[part];
        for (size_t k = 0; k < 3; ++k) {
            const uint32_t vertex = mesh.indices[3 * face + k];
            uint32_t owner = 0;
            if (!std::atomic_ref(owners[vertex]).compare_exchange_strong(owner, part + 1, std::memory_order_relaxed) && owner != part + 1)
                std::atomic_ref(parts.shared[vertex]).store(1, std::memory_order_relaxed);
        }
    });
    size_t next = 0;
    for (uint32_t part = 0; part < cuts.numParts; ++part) {
        for (auto& place : places) next += std::exchange(place[part], next);
        parts.ends.push_back(next);
    }
    forBlocks([&](std::vector<size_t>& place, size_t face) { parts.faces[place[partOf[face]]++] = uint32_t(face); });
    return parts;
}
