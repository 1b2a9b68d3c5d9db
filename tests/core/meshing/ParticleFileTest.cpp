#include "core/meshing/ParticleFile.h"

#include "core/base/OutputFile.h"

#include <cmath>
#include <gtest/gtest.h>

TEST(ParticleFile, KeepsWhatIsSureAndNear) {
    auto particle = [](float x, float confidence, float depth) {
        return ParticleUniforms{{x, 2, 3}, {1, 0.5f, 7}, {0, 1, 0}, confidence, depth, {}};
    };
    TemporaryFolder folder;
    std::string path = folder.path() / "points.ply";
    ASSERT_TRUE(SaveParticlesToPly(std::vector{particle(0.1f, 1, 10), particle(1, 0, 1), particle(2, 2, 10.1f),
                                               particle(NAN, 2, 1), particle(3, 2, 1)}, 1, path, 10));
    std::string text = *readFile(path);
    EXPECT_NE(text.find("element vertex 2\n"), std::string::npos);
    EXPECT_NE(text.find("end_header\n0.1 2 3 255 127 255 0 1 0 0\n3 2 3 255 127 255 0 1 0 0\n0 0 0 1 "), std::string::npos);
    EXPECT_FALSE(SaveParticlesToPly({}, 1, folder.path() / "no/points.ply", 10));
}
