#include "core/meshing/Smooth.h"

#include "core/base/Parallel.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <atomic>
#include <utility>

namespace {
/// Neighbours of every vertex, ascending and each once, all in one array.
struct Neighbours {
    std::vector<uint32_t> begins, counts, items;

    explicit Neighbours(const IsoMesh& mesh) : counts(mesh.num_vertices()) {
        auto forCorners = [&](auto&& body) {
            parallelFor(mesh.num_triangles(), [&](size_t triangle) {
                const uint32_t* corners = &mesh.indices[3 * triangle];
                for (int i = 0; i < 3; ++i) body(corners[i], corners[(i + 1) % 3], corners[(i + 2) % 3]);
            }, 1 << 14);
        };
        forCorners([&](uint32_t vertex, uint32_t, uint32_t) { std::atomic_ref(counts[vertex]).fetch_add(2, std::memory_order_relaxed); });
        parallelResize(begins, counts.size());
        uint32_t total = 0;
        for (size_t i = 0; i < counts.size(); ++i) {
            begins[i] = total;
            total += std::exchange(counts[i], 0);
        }
        parallelResize(items, total);
        forCorners([&](uint32_t vertex, uint32_t next, uint32_t last) {
            uint32_t* to = &items[begins[vertex] + std::atomic_ref(counts[vertex]).fetch_add(2, std::memory_order_relaxed)];
            to[0] = next, to[1] = last;
        });
        parallelFor(counts.size(), [&](size_t i) {
            uint32_t *begin = items.data() + begins[i], *end = begin + counts[i];
            std::sort(begin, end);
            end = std::unique(begin, end);
            end = std::remove(begin, end, uint32_t(i));  // of triangles with two equal corners
            counts[i] = uint32_t(end - begin);
        }, 4096);
    }
};
}

void compute_vertex_normals(IsoMesh& mesh) {
    mesh.normals.resize(mesh.vertices.size());
    auto point = [&](uint32_t i) { return Eigen::Map<const Eigen::Vector3f>(&mesh.vertices[3 * size_t(i)]); };
    auto normal = [&](uint32_t i) { return Eigen::Map<Eigen::Vector3f>(&mesh.normals[3 * size_t(i)]); };
    for (uint32_t i = 0; i < mesh.num_vertices(); ++i) normal(i) = Eigen::Vector3f::UnitZ();
    for (size_t i = 0; i < mesh.indices.size(); i += 3) {
        const uint32_t a = mesh.indices[i], b = mesh.indices[i + 1], c = mesh.indices[i + 2];
        const Eigen::Vector3f weighted = (point(c) - point(a)).cross(point(b) - point(a));
        for (uint32_t corner : {a, b, c}) normal(corner) += weighted;
    }
    for (uint32_t i = 0; i < mesh.num_vertices(); ++i)
        if (float length = normal(i).norm(); length > 0) normal(i) /= length;
}

void laplacian_smooth(IsoMesh& mesh, int iterations, const Job& job) {
    if (iterations <= 0) return;
    const Neighbours neighbours(mesh);
    std::vector<float> moved;
    auto average = [&](std::vector<float>& values) {
        parallelResize(moved, values.size());
        parallelFor(mesh.num_vertices(), [&](size_t i) {
            float sum[3]{values[3 * i], values[3 * i + 1], values[3 * i + 2]};
            const uint32_t* neighbour = neighbours.items.data() + neighbours.begins[i];
            const uint32_t count = neighbours.counts[i];
            for (uint32_t k = 0; k < count; ++k)
                for (size_t axis = 0; axis < 3; ++axis) sum[axis] += values[3 * size_t(neighbour[k]) + axis];
            for (size_t axis = 0; axis < 3; ++axis) moved[3 * i + axis] = sum[axis] / float(count + 1);
        }, 4096);
        values.swap(moved);
    };
    for (int i = 0; i < iterations && job.report(float(i) / float(iterations)); ++i) {
        average(mesh.vertices);
        if (!mesh.normals.empty()) average(mesh.normals);
    }
}

void smoothMesh(SimpleObjMesh& mesh, int iterations, const Job& job) {
    IsoMesh surface{std::move(mesh.positions), {}, std::move(mesh.indices)};
    laplacian_smooth(surface, iterations, job);
    mesh = {std::move(surface.vertices), {}, std::move(surface.indices)};
}
