/*
 * Calls a scene updater from foreign threads and steps a manual clock by hand, to show that the
 * scene's nodes change only once the clock is advanced. The end covers both orders of destruction:
 * first the run goes while its scene stays, then the scene goes while a run still sends.
 */
#include "app/refine/RunInScene.h"
#include "platform/queues/MainQueue.h"

#include <gtest/gtest.h>
#include <thread>

using view3d::Scene;

TEST(RunInScene, CloudsAppearMoveAndGoOnTheMainThread) {
    ManualClock clock;
    auto scene = std::make_unique<Scene>();
    auto run = std::make_unique<RunInScene>(*scene);
    mvicp::ShownFrame frame{.points = {{0, 0, 0.4f}, {0.1f, 0, 0.4f}}, .normals = {}, .colours = {{1, 0, 0}, {0, 1, 0}}};
    std::vector frames(3, frame);
    for (int i = 0; i < 3; ++i) frames[size_t(i)].index = i;
    // Joining at once keeps the calls in order, so the test has no race although each call comes
    // from another thread.
    auto elsewhere = [](auto work) { std::thread(work).join(); };
    elsewhere([&] { run->show(frames); });
    EXPECT_TRUE(scene->root->children().empty());
    clock.advance(0.04);
    const auto& nodes = scene->root->children();
    ASSERT_EQ(nodes.size(), 3u);
    EXPECT_FALSE(nodes[1]->isHidden());
    EXPECT_TRUE(nodes[2]->isHidden());
    EXPECT_EQ(nodes[0]->geometry()->numVertices(), 2u);
    EXPECT_EQ(nodes[0]->children().size(), 2u);   // the camera

    Eigen::Matrix4f moved = Eigen::Matrix4f::Identity();
    moved(0, 3) = 1;
    // No frame with index 7 was shown, so that move must pass without effect, and the node count
    // stays at 3.
    elsewhere([&] { run->move(1, moved), run->move(7, moved), run->show({frame}); });
    clock.advance(1);
    EXPECT_EQ(nodes.size(), 3u);
    EXPECT_TRUE(std::any_of(nodes.begin(), nodes.end(), [&](auto& node) { return node->transform() == moved; }));
    elsewhere([&] { run.reset(); });
    clock.advance(0);
    EXPECT_TRUE(nodes.empty());

    // The viewer was left while its run went on.
    run = std::make_unique<RunInScene>(*scene);
    run->show(frames);
    clock.advance(1);
    scene.reset();
    run->move(0, moved), run->show(frames), run.reset();
    clock.advance(1);
}
