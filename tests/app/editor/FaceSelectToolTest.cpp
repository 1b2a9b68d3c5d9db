/*
 * Drives the tool through one session on a box node: it bobs, moves with the wheel, crops and is
 * cancelled. The host only counts what the tool reports, so the test can tell a close from a
 * change to the model. Time passes only through advance.
 */
#include "app/editor/FaceSelectTool.h"
#include "platform/scene/Shapes.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace view3d;

TEST(FaceSelectTool, BobsUntilCropAndChangesNothing) {
    struct Host : ObjToolDelegate {
        EditedModel model{std::make_shared<SimpleMesh>(), Eigen::Matrix4f::Identity(), ""};
        int changes = 0, closed = 0;
        void toolDidModifyModel() override { ++changes; }
        void toolDidClose() override { ++closed; }
        const EditedModel& editedModel() const override { return model; }
        void changeModel(std::function<EditedModel(const EditedModel&)>, std::function<void()> done) override { ++changes, done(); }
    } host;
    OVSCNView view;
    auto node = std::make_shared<Node>("model");
    node->setGeometry(boxGeometry({1, 2, 1}));
    view.scene->root->addChild(node);
    const size_t children = view.scene->root->children().size();
    FaceSelectTool tool;
    tool.setup(view, node, host);

    // Time 0 comes first, so that the height at a later time is the sine of that time.
    view.advance(0);
    for (const double seconds : {1., 4., 7.}) {
        view.advance(seconds);
        EXPECT_NEAR(node->position().y(), std::sin(seconds), 0.01) << seconds;
    }
    tool.wheelMoved(2);
    EXPECT_NEAR(tool.position().y(), 0.1f, 1e-5f);
    EXPECT_EQ(node->material().shader, Shader::Normals);

    tool.cropTapped();
    EXPECT_EQ(node->material().shader, Shader::PlaneCrop);
    // A bobbing node would stand at 0.99 and 0.41 at these times.
    view.advance(8);
    view.advance(9);
    EXPECT_EQ(node->transform(), Eigen::Matrix4f::Identity());
    tool.cancelTapped();
    EXPECT_EQ(node->material().shader, Shader::Surface);
    // What setup added to the scene has to be gone again.
    EXPECT_EQ(view.scene->root->children().size(), children);
    EXPECT_EQ(host.changes, 0);
    EXPECT_EQ(host.closed, 1);
}
