/*
 * Checks that an overlay keeps the geometry of a mesh piece it has already drawn. One overlay
 * draws several frames in turn, and the geometry pointers of each picture are compared.
 */
#include "app/recording/Overlay.h"

#include <gtest/gtest.h>
#include <set>

TEST(Overlay, MakesOnlyNewPiecesAnew) {
    auto piece = [](float x) { return std::make_shared<const MeshAnchor>(MeshAnchor{.vertices = {x, 0, 0, x + 1, 0, 0, x, 1, 0}, .faces = {0, 1, 2}}); };
    capture::Overlay overlay;
    auto drawn = [&](const std::vector<std::shared_ptr<const MeshAnchor>>& pieces) {
        ar::Frame frame;
        frame.meshAnchors = pieces;
        view3d::Frame picture;
        overlay.addSurface(picture, frame, capture::Overlay::Look::Wires);
        // A set counts distinct geometries and allows comparison by identity, whatever the order
        // of the items.
        std::set<view3d::GeometryPtr> all;
        for (const auto& item : picture.items) all.insert(item.geometry);
        return all;
    };
    // The last two have equal vertices but are separate objects, as when an anchor is replaced.
    const auto first = piece(0), second = piece(1), changed = piece(1);
    // Drawn from left to right; the first piece moves from index 0 to 1, so reuse can't depend on
    // its position.
    const auto before = drawn({first, second}), after = drawn({changed, first}), alone = drawn({first});
    EXPECT_EQ(before.size(), 4u);   // each hides what lies behind it, and has its lines
    EXPECT_EQ(after.size(), 4u);
    EXPECT_EQ(alone.size(), 2u);
    for (const auto& geometry : alone) EXPECT_TRUE(before.contains(geometry) && after.contains(geometry));
    EXPECT_TRUE(drawn({}).empty());
}
