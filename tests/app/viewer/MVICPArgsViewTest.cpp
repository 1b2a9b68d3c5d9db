#include "app/viewer/MVICPArgsView.h"
#include "tests/app/Screens.h"

namespace {
class MVICPArgsViewTest : public Screens {
protected:
    void SetUp() override {
        Screens::SetUp();
        resize({800, 2400});   // everything at once
        MVICPArgsView::present(mvicpPresets()[1].args, [this](const MVICPArgs& args) { given = args; });
        settle();
    }
    static MVICPArgsView& form() { return *qobject_cast<MVICPArgsView*>(Shell::get().top()); }
    std::optional<MVICPArgs> given;
};
}

TEST_F(MVICPArgsViewTest, PresetsAndModeActOnEachOther) {
    EXPECT_TRUE(has("more-Max Frames"));
    EXPECT_FALSE(has("more-Chunk Size"));
    click("segment-Merging");
    EXPECT_EQ(form().args().mode, MVMode::Merging);
    EXPECT_EQ(form().args().mg_chunk_size, 10);
    EXPECT_TRUE(has("row-Chunk Size:    10"));
    click("press-Odometry Big");
    EXPECT_EQ(form().args(), mvicpPresets()[5].args);
    EXPECT_EQ(form().selectedMode(), MVMode2::odometry);
    EXPECT_FALSE(has("more-Chunk Size"));
    EXPECT_TRUE(has("more-Max Depth Diff"));
    click("press-Merging");
    EXPECT_TRUE(has("row-Chunk Size:    50"));   // beyond the stepper's end, until it is used
    click("less-Chunk Size");
    EXPECT_EQ(form().args().mg_chunk_size, 30);
    click("press-Fast");
    EXPECT_EQ(form().args(), mvicpPresets()[0].args);
}

TEST_F(MVICPArgsViewTest, SteppersEndWhereTheyShould) {
    for (int i = 0; i < 12; ++i) click("more-Max Offsets");
    EXPECT_EQ(form().args().max_offsets, 100000);
    for (int i = 0; i < 16; ++i) click("less-Min Align Score");
    EXPECT_EQ(form().args().min_required_align_score, 0);
    EXPECT_TRUE(has("row-Min Align Score:   0.00"));
    click("switch-Run MVICP");
    EXPECT_FALSE(has("more-Max Frames"));
    EXPECT_EQ(form().args().mv_max_frames, 160);
}

TEST_F(MVICPArgsViewTest, OnlyProcessHandsTheOptionsOver) {
    click("press-HQ");
    click("press-Process");
    ASSERT_TRUE(given);
    EXPECT_EQ(*given, mvicpPresets()[2].args);
    EXPECT_FALSE(has("process"));
    given.reset();
    for (const char* way : {"cancel", "press-Cancel"}) {
        MVICPArgsView::present({}, [this](const MVICPArgs& args) { given = args; });
        settle();
        click(way);
        EXPECT_FALSE(has("process")) << way;
        EXPECT_FALSE(given);
    }
}
