/*
 * Holds both processing functions to the same failure and reason, for an existing folder and a
 * missing one, with the folder left as it was.
 */
#include "core/tex/BasicTexturer.h"

#include "tests/support/FolderContents.h"

#include <gtest/gtest.h>

TEST(BasicTexturer, FailsAndWritesNothing) {
    TemporaryFolder folder;
    ASSERT_TRUE(writeFile(folder.path() / "frame_00000.json", "{}"));
    const auto before = contentsOf(folder.path());
    for (const auto& trial : {processFrames_arkit, processFrames_SparseICP})
        for (const std::string& frames : {folder.path().string(), std::string("/nowhere")}) {
            const Result<void> done = trial(frames, folder.path() / "out");
            ASSERT_FALSE(done);
            EXPECT_EQ(done.reason(), "fixme basic texturer");
        }
    EXPECT_EQ(contentsOf(folder.path()), before);

    // Starts with two cameras and names, so that empty lists afterwards show that the failed load
    // cleared them.
    struct Loaded : BasicTexturer {
        Loaded() { cameras_.resize(2), imageNames_ = {"a", "b"}; }
    } texturer;
    EXPECT_FALSE(texturer.load_frames(folder.path(), "none"));
    EXPECT_TRUE(texturer.cameras().empty() && texturer.imageNames().empty());
}
