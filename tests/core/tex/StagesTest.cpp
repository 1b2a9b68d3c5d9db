/*
 * Tests the stages of texturing one by one on small made-up meshes, shapes and patches, and then
 * texture_mesh as a whole. The stage tests compare with a slower or simpler way to the same
 * answer, or with a case worked out by hand. The whole runs write export.obj and frames to a
 * temporary folder, texture it and read textured_output back, mostly through TextureCheck, which
 * compares it with the known colours. Several of them build on the frames and results that earlier
 * steps left in that folder.
 */
#include "core/base/OutputFile.h"
#include "core/tex/QuickTexture.h"
#include "core/tex/acc/bvh_tree.h"
#include "core/tex/block_bin.h"
#include "core/tex/data_costs.h"
#include "core/tex/seam_leveling.h"
#include "core/tex/texture_atlas.h"
#include "core/tex/texture_mesh.h"
#include "tests/support/PaintedRoom.h"
#include "tests/support/TextureCheck.h"

#include <Eigen/Geometry>
#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace tex {
namespace {

// faces is a flat list with three indices for each triangle.
zol::TriangleMesh triangles(std::vector<Eigen::Vector3f> vertices, std::vector<uint32_t> faces) {
    zol::TriangleMesh mesh;
    mesh.vertices = std::move(vertices), mesh.faces = std::move(faces);
    mesh.ensure_normals();
    return mesh;
}

// Around vertex 0 in the plane z = 0; open when `faces` is less than `corners`.
zol::TriangleMesh fan(uint32_t corners, uint32_t faces) {
    std::vector<Eigen::Vector3f> vertices{{0, 0, 0}};
    std::vector<uint32_t> indices;
    for (uint32_t i = 0; i < corners; ++i) vertices.emplace_back(std::cos(6.2832f * float(i) / float(corners)), std::sin(6.2832f * float(i) / float(corners)), 0);
    // The modulo closes the ring: with 5 corners the last triangle is 0, 5, 1. With 4 faces that
    // one is missing, and vertex 0 lies on the border.
    for (uint32_t i = 0; i < faces; ++i) indices.insert(indices.end(), {0, i + 1, (i + 1) % corners + 1});
    return triangles(vertices, indices);
}

// A patch of label 1 without faces or texture coordinates, for tests in which only its size
// counts.
TexturePatch patchOf(int width, int height) { return {1, {}, {}, PixelsF(width, height, 3)}; }

}

TEST(BVHTree, AgreesWithTestingEveryTriangle) {
    std::mt19937 random(3);
    std::uniform_real_distribution<float> unit(-1, 1);
    auto point = [&] { return Eigen::Vector3f(unit(random), unit(random), unit(random)); };
    std::vector<Eigen::Vector3f> vertices;
    std::vector<uint32_t> faces;
    // No vertex is shared, so triangle f has the vertices 3f, 3f + 1 and 3f + 2, which the plain
    // search below relies on.
    for (uint32_t i = 0; i < 6000; ++i) faces.push_back(i);
    for (uint32_t i = 0; i < 2000; ++i) {
        // Every fourth triangle, 500 in all, starts at the same corner, so a split by position has
        // trouble parting them.
        Eigen::Vector3f corner = i % 4 ? point() : Eigen::Vector3f(0.5f, 0.5f, 0.5f);  // many share one place
        vertices.push_back(corner);
        for (int k = 0; k < 2; ++k) vertices.push_back(corner + 0.15f * point());
    }
    acc::BVHTree tree(faces, vertices);
    int hits = 0;
    for (int i = 0; i < 500; ++i) {
        // Every tenth ray runs exactly along z. Its two zero components are the hard case for a
        // box test that divides by the direction.
        Eigen::Vector3f direction = i % 10 ? point().normalized().eval() : Eigen::Vector3f(0, 0, 1);
        acc::Ray ray{point(), direction, 0.1f, 1.2f};
        float nearest = INFINITY;
        for (size_t f = 0; f < 2000; ++f) {
            const Eigen::Vector3f &a = vertices[3 * f], &b = vertices[3 * f + 1], &c = vertices[3 * f + 2];
            Eigen::Matrix3f system;
            // Solves a + u (b - a) + v (c - a) = origin + t direction, so the solution holds u, v
            // and t in this order. As the direction has length 1, t is the distance.
            system << b - a, c - a, -ray.direction;
            Eigen::Vector3f solution = system.inverse() * (ray.origin - a);
            // The slack counts a ray that grazes an edge as a hit.
            bool inside = solution[0] >= -0.001f && solution[1] >= -0.001f && solution[0] + solution[1] <= 1.001f;
            if (inside && solution[2] >= ray.min_distance && solution[2] <= ray.max_distance) nearest = std::min(nearest, solution[2]);
        }
        acc::Hit hit;
        // Both questions must get the same answer as the plain search, also when nothing lies
        // between 0.1 and 1.2.
        ASSERT_EQ(tree.any_hit(ray), std::isfinite(nearest));
        ASSERT_EQ(tree.first_hit(ray, hit), std::isfinite(nearest));
        if (!std::isfinite(nearest)) continue;
        EXPECT_NEAR(hit.distance, nearest, 1e-3f);
        ++hits;
    }
    // Makes sure that the loop didn't agree merely because the rays missed.
    EXPECT_GT(hits, 100);
}

TEST(MeshAdjacency, TellsHowFacesLieAroundAVertex) {
    // Two triangles that touch only in vertex 0, and a vertex 5 that no face uses.
    auto bowTie = triangles({{0, 0, 0}, {1, 0, 0}, {1, 1, 0}, {-1, 0, 0}, {-1, -1, 0}, {5, 5, 5}}, {0, 1, 2, 0, 3, 4});
    EXPECT_EQ(MeshAdjacency(fan(5, 5))[0].vertex_class, VertexAdjacency::simple);
    EXPECT_EQ(MeshAdjacency(fan(5, 4))[0].vertex_class, VertexAdjacency::border);
    // In an open fan the neighbours come in order from one end of the border to the other, both
    // ends included.
    EXPECT_EQ(MeshAdjacency(fan(5, 4))[0].verts, (std::vector<uint32_t>{1, 2, 3, 4, 5}));
    EXPECT_EQ(MeshAdjacency(bowTie)[0].vertex_class, VertexAdjacency::complex);
    EXPECT_EQ(MeshAdjacency(bowTie)[5].vertex_class, VertexAdjacency::unreferenced);

    // Three faces share the edge from 0 to 1. Each pair of them is adjacent, which makes 3 graph
    // edges.
    auto threeOnAnEdge = triangles({{0, 0, 0}, {0, 0, 1}, {1, 0, 0}, {0, 1, 0}, {-1, 0, 0}}, {0, 1, 2, 0, 1, 3, 0, 1, 4});
    EXPECT_EQ(build_adjacency_graph(threeOnAnEdge, MeshAdjacency(threeOnAnEdge)).num_edges(), 3u);
}

TEST(TexturingEstimate, KeepsToTheBudget) {
    auto estimate = [](size_t images, size_t faces, bool phone) {
        return estimate_texturing_params({0.02f, phone, faces, faces / 2, images});
    };
    struct Case { size_t images, faces; bool phone; int step; float scale; };
    // The rows cover the limits: 24 images keep their full size, while one more brings the scale
    // to 0.9. At 451 images the scale is still 0.5, and every second image is skipped instead.
    for (const Case& c : {Case{24, 20000, false, 1, 1.f}, {25, 20000, false, 1, 0.9f}, {300, 300000, false, 1, 0.5f}, {451, 20000, false, 2, 0.5f}}) {
        auto found = estimate(c.images, c.faces, c.phone);
        EXPECT_EQ(found.image_step_size, c.step) << c.images;
        EXPECT_NEAR(found.image_scale_factor, c.scale, 1e-4f) << c.images;
    }
    // The same load has to shrink the images further on a phone; a mesh beyond its means is
    // refused with an exception.
    EXPECT_LT(estimate(100, 1'000'000, true).image_scale_factor, estimate(100, 1'000'000, false).image_scale_factor);
    EXPECT_THROW(estimate(100, 50'000'000, true), std::invalid_argument);
}

TEST(PhotometricOutliers, OnlyTheOddOneLosesItsQuality) {
    std::vector<FaceViewInfo> infos(12);
    for (size_t i = 0; i < infos.size(); ++i) {
        // Views that agree still differ a little, here by at most 0.05 in a channel.
        float unrest = 0.05f * std::sin(float(3 * i));
        infos[i].quality = 1;
        infos[i].mean_colour = {0.5f + unrest, 0.5f + 0.05f * std::cos(float(5 * i)), 0.5f - 0.04f * std::sin(float(7 * i))};
    }
    // Off by 0.4, 0.4 and 0.3 from the others' middle, many times their own spread.
    infos[4].mean_colour = {0.9f, 0.1f, 0.8f};
    // Views 3, 4 and 5, with the odd one in the middle. The span shares its memory with infos, so
    // a quality lowered here would carry over into the second call.
    std::span<FaceViewInfo> three = std::span(infos).subspan(3, 3);
    remove_photometric_outliers(three);
    EXPECT_EQ(three[1].quality, 1);  // too few to tell who is right
    remove_photometric_outliers(infos);
    // Checks both directions: view 4 loses its quality and the other eleven keep theirs.
    for (size_t i = 0; i < infos.size(); ++i) EXPECT_EQ(infos[i].quality < 0.5f, i == 4) << i;
}

TEST(BlockBin, FillsTheGapsOfAShapeAndNothingElse) {
    std::mt19937 random(1);
    std::uniform_real_distribution<float> unit(0, 1);
    std::vector<BlockShape> shapes;
    int blocks = 0;
    for (int i = 0; i < 400; ++i) {
        // Twenty large triangles leave wide gaps, which the 380 small ones have to fill.
        const int size = i < 20 ? 400 : 60;
        BlockShape shape(size, size);
        auto corner = [&] { return Eigen::Vector2f(float(size) * unit(random), float(size) * unit(random)); };
        const Eigen::Vector2f a = corner(), b = corner(), c = corner();
        shape.add(a, b, c, 2);
        for (int k = 0; k < 50; ++k) {
            float s = unit(random), t = unit(random);
            // Folds the far half of the parallelogram back into the triangle: s = 0.8, t = 0.6
            // becomes 0.2 and 0.4.
            if (s + t > 1) s = 1 - s, t = 1 - t;
            const Eigen::Vector2f inside = a + s * (b - a) + t * (c - a);
            // Each point of the triangle must lie in a block that the shape takes, or another
            // patch could be laid over it.
            ASSERT_TRUE(shape.takes(int(inside.x()), int(inside.y())));
        }
        blocks += shape.count();
        shapes.push_back(std::move(shape));
    }
    // Allows 15 percent more blocks than the shapes take: 1000 blocks give a side of 34 blocks, or
    // 544 pixels.
    const int side = 16 * int(std::ceil(std::sqrt(1.15f * float(blocks))));   // far less than their boxes need
    const auto places = pack(shapes, side);
    ASSERT_TRUE(places);
    Pixels8 taken(side, side);
    for (size_t i = 0; i < shapes.size(); ++i)
        for (int y = 0; y < 16 * shapes[i].rows(); y += 16)
            for (int x = 0; x < 16 * shapes[i].columns(); x += 16)
                if (shapes[i].takes(x, y)) {
                    const Eigen::Vector2i at = (*places)[i] + Eigen::Vector2i(x, y);
                    // The larger of x and y is compared, so this covers both edges.
                    ASSERT_TRUE(at.maxCoeff() < side) << i;
                    // The corner pixel stands for its block of 16 x 16. The count before the
                    // increment must be 0; a second shape on the same block would find 1.
                    ASSERT_EQ(taken.at(at.x(), at.y())++, 0) << i;
                }
    // Rounded down, the square has at most as many blocks as the shapes take: 31 x 31 = 961 for
    // 1000. Packing has to report that instead of overlapping.
    EXPECT_FALSE(pack(shapes, 16 * int(std::sqrt(float(blocks)))));
}

TEST(TextureAtlas, IsNoLargerThanItsPatchesNeed) {
    struct Case { int count, width, height, size; };
    // A patch of 1016 pixels still fits into 1024 and one of 1017 doesn't, so 8 pixels are kept
    // free. Twenty patches of 990 need five in a row; 4096 would hold only four by four.
    for (const Case& c : {Case{1, 10, 10, 1024}, {1, 1016, 1016, 1024}, {1, 1017, 10, 2048}, {20, 990, 990, 5120}})
        EXPECT_EQ(generate_texture_atlas({size_t(c.count), patchOf(c.width, c.height)}, Settings(0)).image.width, c.size);
}

// A photograph of the room, with a few faces that pretend to be unseen.
TEST(SeamLeveling, FillsAHoleFromItsSurroundings) {
    TemporaryFolder folder;
    painted_room::saveMesh(folder.path(), painted_room::mesh(0.1f));
    auto camera = painted_room::cameraAt(0, 640, 480);
    painted_room::saveFrame(folder.path(), 0, camera, painted_room::photograph(camera));
    zol::TriangleMesh mesh = zol::load_obj_mesh(folder.path() / "export.obj");
    mesh.ensure_normals();
    const Settings settings(0);
    std::vector<TextureView> views = generate_texture_views(mesh, LoadAll(folder.path()), false, settings);
    // A column of the table lists the views of one face. Label 0 means that no view shows it, and
    // label 1 is the only view there is.
    SparseTable costs = compute_data_costs(mesh, views, settings);
    const MeshAdjacency adjacency(mesh);
    UniGraph graph = build_adjacency_graph(mesh, adjacency);
    for (size_t f = 0; f < graph.num_nodes(); ++f) graph.set_label(f, costs.column(f).empty() ? 0 : 1);

    // The second ring around a vertex must be seen as well, so that the hole has a border.
    uint32_t middle = 0;
    // A vertex counts as seen when its faces close round it and all of them carry the view's
    // label.
    auto seen = [&](uint32_t v) {
        return adjacency[v].vertex_class == VertexAdjacency::simple &&
               std::all_of(adjacency[v].faces.begin(), adjacency[v].faces.end(), [&](uint32_t f) { return graph.get_label(f) == 1; });
    };
    while (!seen(middle) || !std::all_of(adjacency[middle].verts.begin(), adjacency[middle].verts.end(), seen)) ASSERT_LT(++middle, mesh.vertices.size());
    // Takes the label from the faces round the vertex. They alone become the hole, since the ring
    // outside them is seen.
    for (uint32_t f : adjacency[middle].faces) graph.set_label(f, 0);

    // The order matters: global levelling works on the patches cut out here, and local levelling
    // on what it leaves.
    auto [patches, projections] = generate_texture_patches(graph, mesh, adjacency, views, settings);
    global_seam_leveling(graph, mesh, adjacency, projections, patches);
    local_seam_leveling(graph, mesh, projections, patches, settings);
    // Other unseen places may have patches of label 0 too, so the hole is recognised by its number
    // of faces as well.
    auto filled = std::find_if(patches.begin(), patches.end(), [&](const TexturePatch& patch) { return patch.label == 0 && patch.faces.size() == adjacency[middle].faces.size(); });
    ASSERT_NE(filled, patches.end());
    // The room's colours run to 255 and those of a patch to 1.
    Eigen::Vector3f truth = painted_room::colourAt(mesh.vertices[middle]) / 255;
    // Pixels outside the mask belong to no face, and their colour means nothing.
    for (size_t i = 0; i < filled->validity_mask.data.size(); ++i)
        if (filled->validity_mask.data[i]) {
            EXPECT_LT((Eigen::Vector3f::Map(&filled->image.data[3 * i]) - truth).cwiseAbs().maxCoeff(), 0.15f);
        }
}

// Two photographs meet in the middle of a strip, and there one of them shows something that stands before it.
TEST(SeamLeveling, WhatStandsBeforeASeamTintsNothingFurtherAway) {
    constexpr uint32_t columns = 40, rows = 4;
    constexpr uint32_t pixels = 4;  // an edge
    std::vector<Eigen::Vector3f> vertices;
    std::vector<uint32_t> faces;
    for (uint32_t y = 0; y <= rows; ++y)
        for (uint32_t x = 0; x <= columns; ++x) {
            vertices.emplace_back(0.02f * float(x), 0.02f * float(y), 0);
            // Vertices are numbered row by row, columns + 1 in each, so b is the vertex one row
            // above a. Every square gives two triangles.
            const uint32_t a = y * (columns + 1) + x, b = a + columns + 1;
            if (x < columns && y < rows) faces.insert(faces.end(), {a, a + 1, b, a + 1, b + 1, b});
        }
    const auto mesh = triangles(vertices, faces);
    const MeshAdjacency adjacency(mesh);
    UniGraph graph = build_adjacency_graph(mesh, adjacency);
    // Both patches use the coordinates of the whole strip, 4 pixels to an edge, so a place in one
    // is the same place in the other.
    auto place = [&](uint32_t v) { return Eigen::Vector2f(float(v % (columns + 1) * pixels), float(v / (columns + 1) * pixels)); };

    std::vector<TexturePatch> patches;
    VertexProjections projections(mesh.vertices.size());
    for (uint32_t side : {0u, 1u}) {
        std::vector<uint32_t> own;
        std::vector<Eigen::Vector2f> texcoords;
        for (uint32_t f = 0; f < mesh.num_faces(); ++f) {
            // f / 2 is the square and its remainder the column: face 165 lies in square 82, column
            // 2, and so on side 0. Columns 20 to 39 are side 1.
            if ((f / 2 % columns >= columns / 2) != bool(side)) continue;
            own.push_back(f), graph.set_label(f, side + 1);
            for (int k = 0; k < 3; ++k) {
                const uint32_t v = mesh.face(f)[k];
                texcoords.push_back(place(v));
                // A vertex gets one entry for each patch, with all its faces there. Looking at the
                // last entry is enough because one side is finished before the next begins.
                // Vertices on the seam end up with two.
                if (projections[v].empty() || projections[v].back().patch_id != side) projections[v].push_back({side, place(v), {}});
                projections[v].back().faces.push_back(f);
            }
        }
        PixelsF image(int(pixels * columns) + 1, int(pixels * rows) + 1, 3, 0.5f);
        // Only the second photograph gets the bright band, from x = 76 to 83, an edge to either
        // side of the seam at x = 80. The condition on side skips the loop for the first.
        for (int y = 0; side && y < image.height; ++y)
            for (uint32_t x = pixels * (columns / 2 - 1); x < pixels * (columns / 2 + 1); ++x) std::fill_n(&image.at(int(x), y), 3, 0.9f);
        patches.emplace_back(side + 1, own, texcoords, image);
    }
    global_seam_leveling(graph, mesh, adjacency, projections, patches);
    // At 6 edges the pixels are x = 56 in the left patch and 104 in the right. Both were 0.5 and
    // have to stay so, however strong the difference at the seam.
    for (uint32_t edges : {6u, 10u}) {
        EXPECT_NEAR(patches[0].image.at(int((columns / 2 - edges) * pixels), 8), 0.5f, 0.01f);
        EXPECT_NEAR(patches[1].image.at(int((columns / 2 + edges) * pixels), 8), 0.5f, 0.01f);
    }
}

// Outside a sliver, the weights of its corners reach thousands.
TEST(TexturePatch, NoPixelIsAdjustedByMoreThanTheCorners) {
    PixelsF grey(24, 12, 3, 0.5f);
    // The first triangle is 18 pixels wide and 0.004 high. One pixel above its base, the weight of
    // the upper corner is already 250. The second triangle is an ordinary one on the same base.
    TexturePatch patch(1, {0, 1}, {{2, 2}, {20, 2}, {11, 2.004f}, {2, 2}, {20, 2}, {11, 10}}, grey);
    // One adjustment for each corner, in the order of the texture coordinates, and none larger
    // than 0.1.
    patch.adjust_colors({{0.1f, 0, 0}, {-0.1f, 0, 0}, {0.1f, 0.1f, 0}, {0.1f, 0, 0}, {-0.1f, 0, 0}, {0, 0, 0}});
    // A weighted mean of the corners can't exceed 0.1, so a larger change would come from weights
    // outside the triangle. The mask is tested in the loop's condition.
    for (size_t i = 0; i < patch.validity_mask.data.size(); ++i)
        for (size_t c = 0; patch.validity_mask.data[i] && c < 3; ++c) EXPECT_NEAR(patch.image.data[3 * i + c], 0.5f, 0.1001f);
}

TEST(FillHole, NamesWhatCantBeFilled) {
    // A tetrahedron without any view has no border; a fan's border is that of the mesh.
    auto closed = triangles({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 0, 1}}, {0, 2, 1, 0, 1, 3, 1, 2, 3, 2, 0, 3});
    auto open = fan(6, 6), large = fan(120, 120);
    // Declares the whole mesh a hole without any projection. Whatever the reason for giving up, no
    // patch may be added.
    auto result = [](const zol::TriangleMesh& mesh) {
        std::vector<uint32_t> all(mesh.num_faces());
        for (uint32_t f = 0; f < all.size(); ++f) all[f] = f;
        std::vector<TexturePatch> patches;
        HoleFill found = fill_hole(all, mesh, MeshAdjacency(mesh), VertexProjections(mesh.vertices.size()), patches);
        EXPECT_TRUE(patches.empty());
        return found;
    };
    EXPECT_EQ(result(closed), HoleFill::no_border);
    EXPECT_EQ(result(open), HoleFill::no_disk);
    // This fan's border is that of the mesh as well, so the number of vertices has to be looked at
    // first.
    EXPECT_EQ(result(large), HoleFill::too_many_verts);
}

}

TEST(TextureMesh, AFailureKeepsTheEarlierModelAndTellsWhy) {
    TemporaryFolder folder;
    const std::string scan = folder.path(), mesh = scan + "/export.obj", earlier = scan + "/textured_output.obj";
    ASSERT_TRUE(writeFile(earlier, "earlier"));
    painted_room::saveMesh(folder.path(), painted_room::mesh(1));
    // Runs the texturing, expects it to fail with the earlier model untouched, and hands back the
    // reason.
    auto reason = [&](const std::string& meshPath, const std::string& output) {
        Job job;
        EXPECT_EQ(texture_mesh(meshPath, scan, scan, output, 0, job).success, 0);
        EXPECT_EQ(*readFile(earlier), "earlier");
        return job.reason();
    };
    EXPECT_NE(reason(mesh, scan), "");  // no photographs
    auto camera = painted_room::cameraAt(0, 64, 48);
    // With a photograph in place, the failures below have to come from the output folder or the
    // mesh.
    painted_room::saveFrame(folder.path(), 0, camera, painted_room::photograph(camera));
    EXPECT_EQ(reason(mesh, scan + "/missing"), "Destination directory does not exist!");
    EXPECT_NE(reason(scan + "/missing.obj", scan), "");
    // A vertex without a single face.
    ASSERT_TRUE(writeFile(scan + "/empty.obj", "v 0 0 0\n"));
    EXPECT_NE(reason(scan + "/empty.obj", scan), "");
    ASSERT_TRUE(writeFile(scan + "/away.obj", "v 9 9 9\nv 9 8 9\nv 8 9 9\nf 1 2 3\n"));
    EXPECT_EQ(reason(scan + "/away.obj", scan), "no face could be textured");
}

TEST(TextureMesh, ReadsAnyMeshAndAnyPhotographs) {
    TemporaryFolder folder;
    const std::string scan = folder.path(), mesh = scan + "/export.obj";
    for (int i = 0; i < 12; ++i) {  // upright, one of them grey
        auto camera = painted_room::cameraAt(float(i) / 12, 240, 320);
        Pixels8 photograph = painted_room::photograph(camera);
        // Copies red over green and blue in frame 5, which makes it grey while it keeps three
        // channels.
        for (size_t p = 0; i == 5 && p < photograph.data.size(); p += 3) photograph.data[p + 1] = photograph.data[p + 2] = photograph.data[p];
        painted_room::saveFrame(folder.path(), i, camera, photograph);
    }
    SimpleObjMesh welded = painted_room::mesh(0.1f), own;  // each face for itself, as in a file for printing
    SimpleObjMesh insideOut = welded;
    // Swapping two corners turns the face round, so its normal points out of the room.
    for (size_t i = 0; i < insideOut.indices.size(); i += 3) std::swap(insideOut.indices[i + 1], insideOut.indices[i + 2]);
    for (uint32_t v : welded.indices) {
        // The index is taken before the positions are added, so it is that of the new vertex.
        own.indices.push_back(uint32_t(own.numVertices()));
        own.positions.insert(own.positions.end(), &welded.positions[3 * v], &welded.positions[3 * v] + 3);
    }
    painted_room::saveMesh(folder.path(), welded);
    ASSERT_EQ(texture_mesh(mesh, scan, scan, scan, 0).success, 1);
    // The welded mesh gives the picture that the two unusual meshes are measured against.
    const Pixels8 expected = *readImage(scan + "/textured_output.jpg");
    EXPECT_LT(TextureCheck::of(folder.path(), painted_room::colourAt).error, 6);
    for (const SimpleObjMesh& unusual : {insideOut, own}) {
        painted_room::saveMesh(folder.path(), unusual);
        ASSERT_EQ(texture_mesh(mesh, scan, scan, scan, 0).success, 1);
        const Pixels8 found = *readImage(scan + "/textured_output.jpg");
        // Different sizes would make the comparison of single bytes below meaningless.
        ASSERT_EQ(found.data.size(), expected.data.size());
        int most = 0;   // other numbers for the vertices round the seams' sums another way
        for (size_t k = 0; k < found.data.size(); ++k) most = std::max(most, std::abs(found.data[k] - expected.data[k]));
        EXPECT_LE(most, 2);
    }

    // The odd sizes come first. A few cost only themselves; when most are spoilt, there is no texture.
    for (int odd : {2, 8}) {
        for (int i = 0; i < odd; ++i) {
            // Widths from 30 pixels up, each different, so the spoilt frames don't match one
            // another either.
            auto camera = painted_room::cameraAt(float(i) / 12, 30 + i, 40);
            painted_room::saveFrame(folder.path(), i, camera, painted_room::photograph(camera));
        }
        for (bool quick : {false, true}) {
            std::string note;
            // Keeps the last sentence the job is told, which must name the frames left out even
            // when the run fails.
            Job job({}, [&](const std::string& sentence) { note = sentence; });
            auto made = quick ? quick_texture_mesh_full(mesh, scan, scan, job) : texture_mesh(mesh, scan, scan, scan, 0, job);
            EXPECT_EQ(note, std::to_string(odd) + " of 12 frames left out");
            // With 2 odd frames, 10 good ones carry the texture; with 8 only 4 are left, and the
            // run has to fail.
            EXPECT_EQ(made.success, odd < 6) << job.reason();
            if (made.success) {
                EXPECT_LT(TextureCheck::of(folder.path(), painted_room::colourAt).error, 6);
            }
        }
    }

    // A room a thousand times too large or too small is refused, and the reason must speak of the
    // unit. Eight spoilt frames still lie in the folder, so that reason has to come before any
    // about them.
    for (float unit : {1000.f, 0.001f}) {
        SimpleObjMesh other = welded;
        for (float& x : other.positions) x *= unit;
        painted_room::saveMesh(folder.path(), other);
        for (bool quick : {false, true}) {
            Job job;
            EXPECT_EQ((quick ? quick_texture_mesh_full(mesh, scan, scan, job) : texture_mesh(mesh, scan, scan, scan, 0, job)).success, 0);
            EXPECT_NE(job.reason().find("unit"), std::string::npos) << job.reason();
        }
    }
}

TEST(TextureMesh, PaintsNoWallWithWhatStandsBeforeIt) {
    TemporaryFolder folder;
    const std::string scan = folder.path(), mesh = scan + "/export.obj";
    painted_room::saveMesh(folder.path(), painted_room::mesh(0.06f));
    for (int i = 0; i < 40; ++i) {
        auto camera = painted_room::cameraAt(float(i) / 40, 480, 360);
        // The last argument puts the thing into photograph and depth alike, while the mesh knows
        // nothing of it. Only the depth can tell that these pixels don't show the wall.
        painted_room::saveFrame(folder.path(), i, camera, painted_room::photograph(camera, 1, true), painted_room::depth(camera, 256, 192, true));
    }
    for (bool quick : {false, true}) {
        ASSERT_EQ((quick ? quick_texture_mesh_full(mesh, scan, scan) : texture_mesh(mesh, scan, scan, scan, 0)).success, 1);
        const auto check = TextureCheck::of(folder.path(), painted_room::colourAt);
        EXPECT_EQ(check.black, 0) << quick;
        // Less than a thousandth may carry a foreign colour, and no face may be left black to
        // achieve it.
        EXPECT_LT(check.wrong, 1e-3f) << quick;
    }
}

// A green sheet 1 m away, of which the mesh is 2 cm too wide: beside it the photograph shows a red wall, before it a blue bar.
TEST(TextureMesh, PaintsAThingWithNothingButItsOwnColours) {
    TemporaryFolder folder;
    const std::string scan = folder.path(), mesh = scan + "/export.obj";
    const Camera2 camera = painted_room::cameraAt(0, 480, 360);
    SimpleObjMesh sheet;
    constexpr uint32_t side = 22;   // faces of 2 cm
    for (uint32_t y = 0; y <= side; ++y)
        for (uint32_t x = 0; x <= side; ++x) {
            // Laid out in the camera's own axes, where -1 in z is a metre ahead, and then moved
            // into the world. The grid runs from -0.22 to 0.22 m, the sheet in the photograph only
            // to 0.2.
            const Eigen::Vector3f p = (camera.arkitPose * Eigen::Vector4f(0.02f * float(x) - 0.22f, 0.02f * float(y) - 0.22f, -1, 1)).head<3>();
            sheet.positions.insert(sheet.positions.end(), p.data(), p.data() + 3);
            const uint32_t a = y * (side + 1) + x, b = a + side + 1;
            if (x < side && y < side) sheet.indices.insert(sheet.indices.end(), {a, a + 1, b, a + 1, b + 1, b});
        }
    painted_room::saveMesh(folder.path(), sheet);
    Pixels8 photograph(480, 360, 3);
    Pixels16 depth(120, 90);
    for (int y = 0; y < 360; ++y)
        for (int x = 0; x < 480; ++x) {
            const bool bar = y >= 165 && y < 195, thing = std::abs(x - 240) < 72 && std::abs(y - 180) < 72;   // 36 pixels are 10 cm
            // Sets one channel of three: blue for the bar, green for the sheet and red for the
            // wall.
            photograph.at(x, y, bar ? 2 : thing ? 1 : 0) = 200;
            // Depth is in millimetres and a quarter of the size. The last of the 16 pixels written
            // to a cell decides: the row from y = 192 to 195 ends below the bar and so counts as
            // sheet.
            depth.at(x / 4, y / 4) = bar ? 500 : thing ? 1000 : 3000;
        }
    painted_room::saveFrame(folder.path(), 0, camera, photograph, depth);
    ASSERT_EQ(texture_mesh(mesh, scan, scan, scan, 0).success, 1);
    // The mesh is the sheet alone, so green is right everywhere, and any red or blue counts as
    // wrong.
    const auto check = TextureCheck::of(folder.path(), [](auto&) { return Eigen::Vector3f(0, 200, 0); });
    EXPECT_LT(check.wrong, 1e-3f);
    // The green pixels themselves cover only about 0.125, so part of the 2 cm rim has to be
    // painted as well, and in green.
    EXPECT_GT(check.area, 0.14f);   // of 0.19: behind the bar it stays bare
}

// Every option works, the files never depend on timing, and a textured model can be textured again.
TEST(TextureMesh, GivesTheSameFilesEachTime) {
    TemporaryFolder folder;
    const std::string scan = folder.path(), mesh = scan + "/export.obj", obj = scan + "/textured_output.obj", jpg = scan + "/textured_output.jpg";
    painted_room::saveMesh(folder.path(), painted_room::mesh(0.15f));
    for (int i = 0; i < 12; ++i) {
        auto camera = painted_room::cameraAt(float(i) / 12, 320, 240);
        painted_room::saveFrame(folder.path(), i, camera, painted_room::photograph(camera));
    }
    for (uint32_t options : {0u, uint32_t(tex::TEXTURING_LOCAL_SEAM_LEVELING | tex::TEXTURING_GAMMA_CORRECTION), uint32_t(tex::TEXTURING_TRUE_DEPTH)}) {
        ASSERT_EQ(texture_mesh(mesh, scan, scan, scan, options).success, 1);
        // Read before the next run, which writes to the same names.
        std::string model = *readFile(obj), picture = *readFile(jpg);
        auto first = texture_mesh(mesh, scan, scan, scan, options);
        EXPECT_TRUE(model == *readFile(obj) && picture == *readFile(jpg));
        // The input is the model that this very run replaces, so it has to be read completely
        // before anything is written over it.
        auto again = texture_mesh(obj, scan, scan, scan, options);
        EXPECT_EQ(again.success, 1);
        // Texturing its own output may change the number of faces by 2 percent at most.
        EXPECT_NEAR(double(again.numFaces), double(first.numFaces), 0.02 * double(first.numFaces));
    }
}
