/*
 * Checks evenExposures and developments on made-up glimpses whose true colours and light are
 * known. A Ring gives every face four photographs under different light; corrected colours must
 * then agree from photograph to photograph. The last test builds its glimpses by hand, to look at
 * bright colours.
 */
#include "core/tex/exposure.h"

#include <cmath>
#include <gtest/gtest.h>
#include <random>

namespace tex {
namespace {
using Eigen::Array3f;

// Photographs round a ring, each of which overlaps the next three. The light swings slowly, each channel on its own.
struct Ring {
    static constexpr size_t photographs = 60, each = 40, faces = photographs * each;
    std::vector<Array3f> light;
    std::vector<std::vector<Glimpse>> glimpses{photographs};

    /// `wrong` is the share of colours that belong to something else, `falloff` what the corners lack.
    Ring(float wrong, float falloff) {
        std::mt19937 random(1);
        std::uniform_real_distribution<float> unit(0, 1);
        for (size_t i = 0; i < photographs; ++i) {
            const float turn = 6.2832f * float(i) / photographs;
            // The swings are whole periods of the ring, so the light also joins up smoothly
            // between the last photograph and the first.
            light.push_back({1 + 0.25f * std::sin(turn), 1 + 0.2f * std::sin(2 * turn + 1), 1 + 0.25f * std::cos(turn)});
        }
        for (uint32_t f = 0; f < faces; ++f) {
            const Array3f truth(60 + 90 * unit(random), 60 + 90 * unit(random), 60 + 90 * unit(random));
            for (size_t k = 0; k < 4; ++k) {
                // Face 2385 belongs to stretch 59, so photographs 59, 0, 1 and 2 see it: the ring
                // closes.
                const size_t photo = (f / each + k) % photographs;
                // A face slides across the picture from one photograph to the next: the first face
                // of a stretch lies at x = 0.75 in the first, then at 0.5, 0.25 and 0.
                const Eigen::Array2f place((float(3 - k) + float(f % each) / each) / 4, unit(random));
                Array3f colour = unit(random) < wrong ? Array3f(200 * unit(random), 200 * unit(random), 200 * unit(random)) : truth;
                // The squared distance from the middle is 0.5 in a corner, doubled 1, so a corner
                // loses the whole falloff: with 0.2 it keeps 0.8 of its light.
                colour *= light[photo] * (1 - falloff * (place - 0.5f).square().sum() * 2);
                glimpses[photo].push_back({f, colour, place});
            }
        }
    }
};
}

TEST(Exposures, AgreeRoundAWholeRoom) {
    const Ring ring(0.1f, 0);
    const std::vector<Array3f> gains = evenExposures(ring.glimpses, Ring::faces);
    // Gains are only settled up to a common factor, so the mean logarithm of each channel is taken
    // out before comparing.
    Array3f mean(0, 0, 0);
    for (size_t i = 0; i < gains.size(); ++i) mean += (gains[i] * ring.light[i]).log() / float(gains.size());
    for (size_t i = 0; i < gains.size(); ++i) EXPECT_LT(((gains[i] * ring.light[i]).log() - mean).abs().maxCoeff(), 0.03f) << i;
}

TEST(Exposures, CornersAreAsBrightAsTheMiddle) {
    const Ring ring(0, 0.2f);
    const std::vector<Development> all = developments(ring.glimpses, Ring::faces);
    // How far the photographs of a face disagree.
    auto unrest = [&](bool developed) {
        std::vector<float> low(Ring::faces, INFINITY), high(Ring::faces, 0);
        for (size_t i = 0; i < all.size(); ++i)
            for (const Glimpse& g : ring.glimpses[i]) {
                // Undeveloped colours are divided by the true light, which leaves the falloff as
                // the only cause of disagreement.
                const float green = (developed ? all[i](g.colour, g.place) : Array3f(g.colour / ring.light[i]))[1];
                low[g.face] = std::min(low[g.face], green), high[g.face] = std::max(high[g.face], green);
            }
        float sum = 0;
        for (size_t f = 0; f < Ring::faces; ++f) sum += high[f] / low[f] - 1;
        return sum / Ring::faces;
    };
    // Shows that the falloff is large enough to measure before the next line asks for its removal.
    EXPECT_GT(unrest(false), 0.1f);
    EXPECT_LT(unrest(true), 0.06f);
}

TEST(Exposures, NothingBurnsOutOrChangesItsTint) {
    const Eigen::Array2f middle(0.5f, 0.5f);
    const Array3f wall(230, 225, 220);   // which only the darker half of the photographs shows
    std::vector<std::vector<Glimpse>> glimpses(8);
    for (size_t i = 0; i < glimpses.size(); ++i)
        for (uint32_t f = 0; f < 400; ++f) {
            // Matching the two halves by brightening the dark one alone would take 1 / 0.6, and
            // the wall's 230 would become 383.
            if (f < 200) glimpses[i].push_back({f, Array3f(100, 90, 80) * (i % 2 ? 1 : 0.6f), middle});
            else if (i % 2 == 0) glimpses[i].push_back({f, wall, middle});
        }
    const std::vector<Development> all = developments(glimpses, 400);
    for (size_t i = 0; i < all.size(); i += 2) EXPECT_LT(all[i](wall, middle).maxCoeff(), 245);

    Development warm;
    // Multiplied plainly, 255 and 200 would become 178.5 and 240, turning beige blue; the ratio of
    // red to blue has to stay 1.275.
    warm.factors.fill(Array3f(0.7f, 1, 1.2f));
    const Array3f beige = warm({255, 235, 200}, middle);
    EXPECT_NEAR(beige[0] / beige[2], 255 / 200.f, 0.01f);
}

}
