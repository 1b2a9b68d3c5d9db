/*
 * Runs three shipped networks on an even picture and checks the shape and finiteness of what they
 * return, then makes them refuse wrong names and sizes. A second test cuts a network file short at
 * several places and expects a readable reason each time.
 */
#include "core/base/OutputFile.h"
#include "core/ml/Network.h"

#include <algorithm>
#include <cmath>
#include <gtest/gtest.h>

using namespace ml;
namespace fs = std::filesystem;

TEST(Network, RunsWhatTheProgramShips) {
    const struct { const char *file, *input; int size; const char* output; std::vector<int> shape; } networks[] = {
        {"unetp_raw", "input_1", 320, "4404", {1, 1, 320, 320}},
        {"feet_20k_v2", "image__0", 256, "Convolutional_Pose_Machine__stage_5_out__0", {1, 14, 128, 128}},
        {"lines_512", "image", 512, "lines", {1, 5, 256, 256}},
    };
    for (const auto& n : networks) {
        SCOPED_TRACE(n.file);
        auto network = Network::load(modelFile(n.file));
        ASSERT_TRUE(network) << network.reason();
        // The number of values has to match the shape, for example 3 * 256 * 256 = 196608.
        Tensor picture{{1, 3, n.size, n.size}, std::vector<float>(size_t(3 * n.size * n.size), 90.f)};
        const auto result = network->predict(n.input, picture, n.output);
        ASSERT_TRUE(result) << result.reason();
        EXPECT_EQ(result->shape, n.shape);
        EXPECT_TRUE(std::all_of(result->values.begin(), result->values.end(), [](float v) { return std::isfinite(v); }));

        EXPECT_FALSE(network->predict("nonsense", picture, n.output));
        EXPECT_FALSE(network->predict(n.input, picture, "nonsense"));
        // One value fewer than the shape promises has to be noticed before the network reads past
        // the end.
        picture.values.pop_back();
        EXPECT_FALSE(network->predict(n.input, picture, n.output));
        picture.values.push_back(90);
        const auto again = network->predict(n.input, picture, n.output);   // a refused prediction spoils nothing
        ASSERT_TRUE(again);
        // Exactly equal, as the same input must give the same values.
        EXPECT_EQ(again->values, result->values);
    }
}

TEST(Network, SaysWhyAFileCantBeLoaded) {
    const fs::path file = fs::temp_directory_path() / "damaged.onnx";
    const std::string whole = *readFile(modelFile("feet_20k_v2"));
    // The message names the file without its folder.
    EXPECT_EQ(Network::load(file.string() + "none").reason(), "The network \"damaged.onnxnone\" is missing");
    // From an empty file to one that lacks only its last byte, where nearly everything can still
    // be read.
    for (size_t size : {size_t(0), size_t(1000), whole.size() / 2, whole.size() - 1}) {
        ASSERT_TRUE(writeFile(file, std::string_view(whole).substr(0, size)));
        const auto network = Network::load(file);
        ASSERT_FALSE(network) << size;
        EXPECT_EQ(network.reason(), "The network \"damaged.onnx\" can't be read");
    }
    fs::remove(file);
}
