#include "core/ml/LineDetector.h"

#include "core/base/PixelsMat.h"

#include <algorithm>
#include <cmath>
#include <opencv2/imgproc.hpp>

namespace ml {
namespace {
constexpr int inputSize = 512, gridSize = 256, cells = gridSize * gridSize;
constexpr size_t mostCandidates = 200;

/// The cells whose score is the highest of the 5 × 5 around them, best first.
std::vector<int> candidates(const float* score) {
    auto highestAround = [&](int row, int column) {
        float highest = score[row * gridSize + column];
        for (int r = std::max(row - 2, 0); r <= std::min(row + 2, gridSize - 1); ++r)
            for (int c = std::max(column - 2, 0); c <= std::min(column + 2, gridSize - 1); ++c)
                highest = std::max(highest, score[r * gridSize + c]);
        return highest;
    };
    std::vector<int> peaks;
    for (int cell = 0; cell < cells; ++cell)
        if (score[cell] >= highestAround(cell / gridSize, cell % gridSize)) peaks.push_back(cell);
    const size_t kept = std::min(peaks.size(), mostCandidates);
    std::partial_sort(peaks.begin(), peaks.begin() + long(kept), peaks.end(),
                      [&](int a, int b) { return score[a] != score[b] ? score[a] > score[b] : a < b; });
    peaks.resize(kept);
    return peaks;
}
}

Result<LineDetector> LineDetector::setupModel(const std::filesystem::path& network) {
    auto loaded = Network::load(network);
    if (!loaded) return loaded.failure();
    return LineDetector(std::move(*loaded));
}

Result<std::vector<DetectedLine>> LineDetector::detectLinesInImage(const Pixels8& photograph) {
    if (photograph.empty() || photograph.channels != 3) return Failure{"Lines are found in color photographs only"};
    cv::Mat picture = matOf(const_cast<Pixels8&>(photograph)), small;
    cv::resize(picture, small, {inputSize, inputSize}, 0, 0, cv::INTER_LINEAR);
    input_.shape = {1, 3, inputSize, inputSize};
    input_.values.resize(size_t(3) * inputSize * inputSize);
    for (int y = 0; y < inputSize; ++y)
        for (int x = 0; x < inputSize; ++x)
            for (int c = 0; c < 3; ++c)
                input_.values[size_t((c * inputSize + y) * inputSize + x)] = small.ptr<uint8_t>(y)[3 * x + c];

    const auto output = network_.predict("image", input_, "lines");
    if (!output) return output.failure();
    if (output->shape != std::vector{1, 5, gridSize, gridSize}) return Failure{"The network finds no lines"};
    const float* score = output->values.data();
    const Eigen::Vector2f pixelsPerCell(2 * (float(photograph.width) / inputSize), 2 * (float(photograph.height) / inputSize));
    std::vector<DetectedLine> lines;
    for (int cell : candidates(score)) {
        auto shifted = [&](int plane) {
            const Eigen::Vector2f shift(score[plane * cells + cell], score[(plane + 1) * cells + cell]);
            return Eigen::Vector2f((Eigen::Vector2f(float(cell % gridSize), float(cell / gridSize)) + shift).cwiseProduct(pixelsPerCell));
        };
        DetectedLine line{.start = shifted(1), .end = shifted(3), .score = score[cell]};
        line.length = (line.end - line.start).norm();
        if (std::isfinite(line.length)) lines.push_back(line);
    }
    return lines;
}

Result<size_t> testModel(LineDetector& detector, const std::filesystem::path& photograph, const std::filesystem::path& folder) {
    auto picture = readImage(photograph);
    if (!picture) return picture.failure();
    const auto lines = detector.detectLinesInImage(*picture);
    if (!lines) return lines.failure();
    const Eigen::Vector2f cellsPerPixel(float(gridSize) / float(picture->width), float(gridSize) / float(picture->height));
    cv::Mat drawing = matOf(*picture);
    const cv::Scalar green(0, 255, 0);
    size_t drawn = 0;
    for (const DetectedLine& line : *lines) {
        if (line.score <= 0.1f || (line.end - line.start).cwiseProduct(cellsPerPixel).norm() <= 20) continue;
        auto point = [](const Eigen::Vector2f& p) { return cv::Point(int(std::clamp(p.x(), -1e4f, 1e5f)), int(std::clamp(p.y(), -1e4f, 1e5f))); };
        cv::circle(drawing, point((line.start + line.end) / 2), 5, green);
        cv::line(drawing, point(line.start), point(line.end), green);
        ++drawn;
    }
    if (auto written = writeJpeg(folder / "line_viz.jpg", *picture); !written) return written.failure();
    return drawn;
}

}  // namespace ml
