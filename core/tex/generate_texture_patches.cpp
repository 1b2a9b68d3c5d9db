#include "core/tex/generate_texture_patches.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"
#include "core/tex/projection.h"
#include "core/tex/texture_atlas.h"

#include <Eigen/Geometry>
#include <algorithm>
#include <array>
#include <atomic>
#include <cassert>
#include <cmath>

namespace tex {
namespace {

// Faces to cut out together, with their places in the view's image.
struct PatchCandidate {
    std::vector<uint32_t> faces;
    std::vector<Eigen::Vector2f> pixels;
    Eigen::AlignedBox2i box;
};

PatchCandidate generate_candidate(const zol::TriangleMesh& mesh, const TextureView& view, std::vector<uint32_t> faces) {
    PatchCandidate candidate;
    for (uint32_t f : faces)
        for (int k = 0; k < 3; ++k) {
            Eigen::Vector2f pixel = view.pixel_coords(mesh.corner(f, k));
            assert(pixel.allFinite());  // else the view would have had no cost for the face
            candidate.pixels.push_back(pixel);
            candidate.box.extend(pixel.array().floor().matrix().cast<int>());
            candidate.box.extend(pixel.array().ceil().matrix().cast<int>());
        }
    candidate.faces = std::move(faces);
    return candidate;
}

// A group whose box lies within another's is in its image already.
void mergeContained(std::vector<PatchCandidate>& candidates) {
    for (size_t i = 0; i < candidates.size(); ++i)
        for (size_t j = 0; j < candidates.size(); ++j) {
            PatchCandidate &outer = candidates[i], &inner = candidates[j];
            if (i == j || outer.faces.empty() || inner.faces.empty() || !outer.box.contains(inner.box)) continue;
            outer.faces.insert(outer.faces.end(), inner.faces.begin(), inner.faces.end());
            outer.pixels.insert(outer.pixels.end(), inner.pixels.begin(), inner.pixels.end());
            inner.faces.clear();
        }
    std::erase_if(candidates, [](const PatchCandidate& c) { return c.faces.empty(); });
}

std::vector<PatchCandidate> candidatesOf(size_t view, const UniGraph& graph, const zol::TriangleMesh& mesh, const TextureView& from) {
    std::vector<PatchCandidate> candidates;
    for (auto& faces : graph.get_subgraphs(UniGraph::Label(view + 1))) candidates.push_back(generate_candidate(mesh, from, std::move(faces)));
    mergeContained(candidates);
    return candidates;
}

// At a rim the mesh reaches up to a voxel beyond the thing, and the photograph shows there what lies behind.
// The thing's own colours continue over it.
void coverStrangers(const TextureView& view, const SavedDepth& measured, const zol::TriangleMesh& mesh,
                    const PatchCandidate& candidate, PixelsF& image) {
    if (!measured.pixelWidth()) return;
    enum : uint8_t { strange = 0, outside = 2, own = 255 };
    constexpr float fringe = 1.5f;   // pixels that samples on an edge take from
    const auto matrix = pixelFromWorld(view.camera());
    // Two looks for each pixel of depth.
    const int step = std::max(int(measured.pixelWidth() * float(view.width()) / float(2 * view.camera().imageWidth)), 1);
    Pixels8 shows(image.width, image.height, 1, outside);
    bool any = false;
    for (size_t i = 0; i < candidate.faces.size(); ++i) {
        const Eigen::Vector2f a = candidate.pixels[3 * i], b = candidate.pixels[3 * i + 1] - a, c = candidate.pixels[3 * i + 2] - a;
        const float area = b.x() * c.y() - b.y() * c.x();
        if (area == 0) continue;
        ProjectedVertex corners[3];
        for (int k = 0; k < 3; ++k) {
            const Eigen::Vector3f p = matrix * mesh.corner(candidate.faces[i], k).homogeneous();
            corners[k] = {p.x() / p.z(), p.y() / p.z(), 1 / p.z()};
        }
        const Eigen::Vector2f towardsB = Eigen::Vector2f(c.y(), -c.x()) / area, towardsC = Eigen::Vector2f(-b.y(), b.x()) / area;
        const Eigen::Vector3f most = fringe * Eigen::Vector3f((towardsB + towardsC).norm(), towardsB.norm(), towardsC.norm());
        const Eigen::Vector2f low = a + b.cwiseMin(c).cwiseMin(0), high = a + b.cwiseMax(c).cwiseMax(0);
        for (int y = std::max(int(low.y() - fringe), 0); y <= std::min(int(high.y() + fringe) + 1, image.height - 1); ++y) {
            bool other = false;
            int next = 0;
            for (int x = std::max(int(low.x() - fringe), 0); x <= std::min(int(high.x() + fringe) + 1, image.width - 1); ++x) {
                const Eigen::Vector2f p = Eigen::Vector2f(float(x), float(y)) - a;
                const float wb = towardsB.dot(p), wc = towardsC.dot(p), wa = 1 - wb - wc;
                if (wa < -most[0] || wb < -most[1] || wc < -most[2]) continue;
                if (x >= next) {
                    auto at = [&](float ProjectedVertex::*value) { return wa * corners[0].*value + wb * corners[1].*value + wc * corners[2].*value; };
                    other = measured.elsewhere({at(&ProjectedVertex::x), at(&ProjectedVertex::y), at(&ProjectedVertex::inverse)});
                    next = x + step;
                }
                shows.at(x, y) = other ? strange : own;
                any |= other;
            }
        }
    }
    if (any) spreadPixels(image, shows, std::max(image.width, image.height));
}

// Cuts the box and a frame of one pixel around it; outside the photograph its border repeats. What no face needs stays black.
TexturePatch cut(const TextureView& view, const SavedDepth& measured, const zol::TriangleMesh& mesh, PatchCandidate candidate,
                 UniGraph::Label label, bool gamma) {
    const Pixels8& photo = view.get_image();
    Eigen::Vector2i origin = candidate.box.min() - Eigen::Vector2i(1, 1), size = candidate.box.sizes() + Eigen::Vector2i(3, 3);
    for (Eigen::Vector2f& p : candidate.pixels) p -= origin.cast<float>();
    BlockShape needed(size.x(), size.y());
    for (size_t k = 0; k < candidate.pixels.size(); k += 3)
        needed.add(candidate.pixels[k], candidate.pixels[k + 1], candidate.pixels[k + 2], 3);
    PixelsF image(size.x(), size.y(), 3);
    for (int y = 0; y < size.y(); ++y)
        for (int x = 0; x < size.x(); ++x) {
            if (!needed.takes(x, y)) continue;
            const Eigen::Vector2i pixel(std::clamp(origin.x() + x, 0, photo.width - 1), std::clamp(origin.y() + y, 0, photo.height - 1));
            const uint8_t* from = &photo.at(pixel.x(), pixel.y());
            const Eigen::Array3f colour(from[0], from[1], from[2]);
            Eigen::Array3f light = view.development()(colour, view.place(pixel.cast<float>())) / 255;
            if (gamma) light = light.pow(2.2f);
            Eigen::Array3f::Map(&image.at(x, y)) = light;
        }
    coverStrangers(view, measured, mesh, candidate, image);
    return {label, std::move(candidate.faces), std::move(candidate.pixels), std::move(image)};
}

// Where the vertices lie in the patches from `first` on.
void addProjections(const std::vector<TexturePatch>& patches, size_t first, const zol::TriangleMesh& mesh,
                    const MeshAdjacency& adjacency, VertexProjections& projections) {
    struct Place { uint32_t patch = ~0u, face = 0; };
    std::vector<Place> places(mesh.num_faces());
    for (size_t p = first; p < patches.size(); ++p)
        for (size_t i = 0; i < patches[p].faces.size(); ++i) places[patches[p].faces[i]] = {uint32_t(p), uint32_t(i)};

    parallelFor(mesh.vertices.size(), [&](size_t v) {
        std::vector<VertexProjection>& own = projections[v];
        for (uint32_t f : adjacency[v].faces) {
            Place place = places[f];
            if (place.patch == ~0u) continue;
            auto known = std::find_if(own.begin(), own.end(), [&](auto& p) { return p.patch_id == place.patch; });
            if (known == own.end()) {
                size_t corner = size_t(std::find(mesh.face(f), mesh.face(f) + 3, v) - mesh.face(f));
                known = own.insert(own.end(), {place.patch, patches[place.patch].texcoords[3 * place.face + corner], {}});
            }
            known->faces.push_back(f);
        }
        std::sort(own.begin(), own.end(), [](auto& a, auto& b) { return a.patch_id < b.patch_id; });
    }, 1024);
}

}

void scale_views(const UniGraph& graph, const zol::TriangleMesh& mesh, std::vector<TextureView>& views, int textureSize, const Job& job) {
    std::vector<std::vector<PatchCandidate>> candidates(views.size());
    std::vector<float> pixel(views.size());   // what one shows of the surface, in metres across
    parallelFor(views.size(), [&](size_t v) {
        double surface = 0, pixels = 0;
        candidates[v] = candidatesOf(v, graph, mesh, views[v]);
        for (const PatchCandidate& patch : candidates[v])
            for (size_t i = 0; i < patch.faces.size(); ++i) {
                const uint32_t f = patch.faces[i];
                surface += (mesh.corner(f, 1) - mesh.corner(f, 0)).cross(mesh.corner(f, 2) - mesh.corner(f, 0)).norm();
                const Eigen::Vector2f a = patch.pixels[3 * i], b = patch.pixels[3 * i + 1] - a, c = patch.pixels[3 * i + 2] - a;
                pixels += std::abs(b.x() * c.y() - b.y() * c.x());
            }
        if (surface > 0 && pixels > 0) pixel[v] = float(std::sqrt(surface / pixels));
    });

    auto factor = [&](size_t v, float texel) { return pixel[v] > 0 ? std::min(pixel[v] / texel, views[v].reserve()) : 1; };
    auto shapes = [&](float texel) {
        constexpr float spare = 1.03f;   // for the holes that are yet to be filled
        constexpr float margin = padding + 2;   // with the fringe of a patch
        std::vector<std::vector<BlockShape>> ofView(views.size());
        parallelFor(views.size(), [&](size_t v) {
            const float own = spare * factor(v, texel);
            for (const PatchCandidate& patch : candidates[v]) {
                const Eigen::Vector2f size = own * patch.box.sizes().cast<float>();
                BlockShape shape(int(size.x()) + 4 + 2 * padding, int(size.y()) + 4 + 2 * padding);
                auto place = [&](size_t k) {
                    return Eigen::Vector2f((own * (patch.pixels[k] - patch.box.min().cast<float>())).array() + float(1 + padding));
                };
                for (size_t k = 0; k < patch.pixels.size(); k += 3) shape.add(place(k), place(k + 1), place(k + 2), margin);
                ofView[v].push_back(std::move(shape));
            }
        });
        std::vector<BlockShape> all;
        for (auto& own : ofView) std::move(own.begin(), own.end(), std::back_inserter(all));
        return all;
    };
    float finest = INFINITY, coarsest = 0;   // with the finest, every photograph keeps its full size
    for (size_t v = 0; v < views.size(); ++v) {
        if (!(pixel[v] > 0)) continue;
        finest = std::min(finest, pixel[v] / views[v].reserve());
        coarsest = std::max(coarsest, 4 * pixel[v]);
    }
    if (!(coarsest > 0)) return;
    float texel = finest;
    const double room = 0.95 * textureSize * textureSize / (BlockShape::block * BlockShape::block);   // the last gaps are too small
    for (std::vector<BlockShape> needed = shapes(texel); texel < coarsest && !job.cancelled(); needed = shapes(texel)) {
        double blocks = 0;
        for (const BlockShape& shape : needed) blocks += shape.count();
        if (blocks <= room && pack(needed, textureSize, job)) break;
        texel *= float(std::max(std::sqrt(blocks / room), 1.01));
    }
    logFormat("\tTexels of %.2f mm.", 1000 * texel);
    for (size_t v = 0; v < views.size(); ++v) views[v].scale(factor(v, texel));
}

TexturePatches generate_texture_patches(const UniGraph& graph, const zol::TriangleMesh& mesh, const MeshAdjacency& adjacency,
                                        std::vector<TextureView>& views, const Settings& settings, const Job& job) {
    std::vector<std::vector<TexturePatch>> ofView(views.size());
    std::atomic<size_t> done{0};
    parallelFor(views.size(), [&](size_t v) {
        auto label = UniGraph::Label(v + 1);
        std::vector<PatchCandidate> candidates = candidatesOf(v, graph, mesh, views[v]);
        if (!candidates.empty() && !job.cancelled()) {
            if (!views[v].load_image()) throw std::runtime_error("Can't read the image \"" + views[v].image_file() + "\" any more");
            const SavedDepth measured(views[v].frame());
            for (PatchCandidate& candidate : candidates)
                ofView[v].push_back(cut(views[v], measured, mesh, std::move(candidate), label, settings.gamma_correction));
            views[v].release_image();
        }
        job.report(float(++done) / float(views.size()));
    });

    TexturePatches result;
    std::vector<TexturePatch>& patches = result.patches;
    for (auto& own : ofView) std::move(own.begin(), own.end(), std::back_inserter(patches));
    const size_t cutPatches = patches.size();
    result.projections.resize(mesh.vertices.size());
    addProjections(patches, 0, mesh, adjacency, result.projections);

    constexpr std::array names{"filled", "num_too_many_verts", "num_no_disk", "num_no_border", "num_border_mismatch", "num_low_length", "num_numeric"};
    std::array<size_t, names.size()> counts{};
    for (const auto& hole : graph.get_subgraphs(0)) ++counts[size_t(fill_hole(hole, mesh, adjacency, result.projections, patches))];
    addProjections(patches, cutPatches, mesh, adjacency, result.projections);
    for (size_t i = 0; i < names.size(); ++i) logFormat(" %40s   %10zu", names[i], counts[i]);
    logFormat("\t%zu texture patches.", cutPatches);
    return result;
}

}
