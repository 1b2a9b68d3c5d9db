#include "core/tex/exposure.h"

#include "core/base/Parallel.h"

#include <Eigen/Cholesky>
#include <cmath>

namespace tex {
namespace {
using Eigen::Array3f;

// What a photograph shows of one face, in logarithms.
struct Shown {
    uint32_t photo;
    Array3f light;
};
using ShownFaces = std::vector<std::vector<Shown>>;

// Dark colours are mostly noise, and a full channel tells too little light.
bool tellsLight(const Array3f& colour) { return colour.minCoeff() > 8 && colour.maxCoeff() < 245; }

// Of every `step`-th face.
ShownFaces shownFaces(const std::vector<std::vector<Glimpse>>& glimpses, size_t faces, size_t step = 1) {
    ShownFaces shown(faces);
    for (size_t i = 0; i < glimpses.size(); ++i)
        for (const Glimpse& g : glimpses[i])
            if (g.face % step == 0 && tellsLight(g.colour)) shown[g.face].push_back({uint32_t(i), g.colour.log()});
    return shown;
}

float median(std::vector<float>& values) {
    auto middle = values.begin() + std::ptrdiff_t(values.size() / 2);
    std::nth_element(values.begin(), middle, values.end());
    return values.size() % 2 ? *middle : (*middle + *std::max_element(values.begin(), middle)) / 2;
}

// What most photographs show, once `lightOf` has developed them.
template <class LightOf>
Array3f agreed(const std::vector<Shown>& face, std::vector<float>& values, LightOf&& lightOf) {
    Array3f result;
    for (int c = 0; c < 3; ++c) {
        values.clear();
        for (const Shown& s : face) values.push_back(lightOf(s)[c]);
        result[c] = median(values);
    }
    return result;
}

}

// In logarithms, what a photograph shows of a face is the face's colour less the photograph's gain: all gains follow at
// once from one linear system. What stands before a face in some photographs lies far from the others and must hardly
// count, so the system is solved again with weights that fall with that distance.
std::vector<Array3f> evenExposures(const std::vector<std::vector<Glimpse>>& glimpses, size_t faces) {
    constexpr int rounds = 11;
    constexpr float noise = 0.02f, most = 1.2f;
    constexpr size_t enough = 500;   // faces of a photograph
    size_t all = 0;
    for (const auto& own : glimpses) all += own.size();
    const ShownFaces shown = shownFaces(glimpses, faces, std::max<size_t>(all / (enough * glimpses.size() + 1), 1));
    const auto photos = Eigen::Index(glimpses.size());
    // For each photograph its faces, and its place among those that show them.
    struct Part { uint32_t face, place; };
    std::vector<std::vector<Part>> parts(glimpses.size());
    for (size_t f = 0; f < faces; ++f)
        for (size_t k = 0; k < shown[f].size() && shown[f].size() > 1; ++k) parts[shown[f][k].photo].push_back({uint32_t(f), uint32_t(k)});

    struct Weighed { std::vector<float> weights; float sum; Array3f mean; };
    std::vector<Weighed> weighed(faces);
    std::vector<Array3f> gains(glimpses.size(), Array3f(0, 0, 0));
    Eigen::MatrixXd matrix(photos, photos);
    Eigen::MatrixX3d right(photos, 3);
    for (int round = 0; round < rounds; ++round) {
        parallelRanges(faces, 256, [&](size_t begin, size_t end) {
            std::vector<float> values;
            for (size_t f = begin; f < end; ++f) {
                if (shown[f].size() < 2) continue;
                auto lightOf = [&](const Shown& s) { return Array3f(s.light + gains[s.photo]); };
                const Array3f colour = agreed(shown[f], values, lightOf);
                Weighed& face = weighed[f];
                face = {{}, 0, {0, 0, 0}};
                for (const Shown& s : shown[f]) {
                    face.weights.push_back(round ? 1 / (noise + (lightOf(s) - colour).abs().mean()) : 1);
                    face.sum += face.weights.back(), face.mean += face.weights.back() * s.light;
                }
                face.mean /= face.sum;
            }
        });
        // Each photograph fills its own column, so that the number of cores changes no sum.
        parallelFor(glimpses.size(), [&](size_t i) {
            auto column = matrix.col(Eigen::Index(i));
            column.setZero();
            column[Eigen::Index(i)] = 0.1;   // for photographs that share nothing
            Eigen::Array3d sum(0, 0, 0);
            for (const Part& part : parts[i]) {
                const Weighed& face = weighed[part.face];
                const std::vector<Shown>& others = shown[part.face];
                const float weight = face.weights[part.place], share = weight / face.sum;
                column[Eigen::Index(i)] += weight;
                for (size_t k = part.place; k < others.size(); ++k)   // photographs ascend: the lower half
                    column[others[k].photo] -= share * face.weights[k];
                sum -= (weight * (others[part.place].light - face.mean)).cast<double>();
            }
            right.row(Eigen::Index(i)) = sum.matrix().transpose();
        });
        Eigen::MatrixX3d solved = Eigen::LLT<Eigen::Ref<Eigen::MatrixXd>>(matrix).solve(right);
        solved.rowwise() -= solved.colwise().mean().eval();   // the scan keeps its brightness
        for (size_t i = 0; i < gains.size(); ++i)
            gains[i] = solved.row(Eigen::Index(i)).transpose().array().cast<float>().max(-most).min(most);
    }
    for (Array3f& gain : gains) gain = gain.exp();
    return gains;
}

std::vector<Development> developments(const std::vector<std::vector<Glimpse>>& glimpses, size_t faces) {
    const std::vector<Array3f> gains = evenExposures(glimpses, faces);
    const ShownFaces shown = shownFaces(glimpses, faces);
    constexpr size_t fewest = 3;   // photographs that can agree
    std::vector<Array3f> colours(faces, Array3f(0, 0, 0));
    parallelRanges(faces, 256, [&](size_t begin, size_t end) {
        std::vector<float> values;
        auto lightOf = [&](const Shown& s) { return Array3f(s.light + gains[s.photo].log()); };
        for (size_t f = begin; f < end; ++f)
            if (shown[f].size() >= fewest) colours[f] = agreed(shown[f], values, lightOf);
    });

    // A gain can't tell falloff towards the corners or a tone curve that bends from frame to frame: the fields hold
    // what is left between a photograph and the others, the less the fewer faces tell it.
    std::vector<Development> all(glimpses.size());
    parallelFor(all.size(), [&](size_t i) {
        constexpr float prior = 10, farthest = 0.5f;
        constexpr int columns = Development::columns, rows = Development::rows;
        std::array<Array3f, columns * rows> sums;
        std::array<float, columns * rows> weights{};
        sums.fill(Array3f(0, 0, 0));
        for (const Glimpse& g : glimpses[i]) {
            if (!tellsLight(g.colour) || shown[g.face].size() < fewest) continue;
            const Array3f left = colours[g.face] - (g.colour * gains[i]).log();
            const float distance = left.abs().maxCoeff();
            if (distance > farthest) continue;
            const float x = g.place.x() * columns - 0.5f, y = g.place.y() * rows - 0.5f;
            for (int b = std::max(int(y) - 1, 0); b <= std::min(int(y) + 2, rows - 1); ++b)
                for (int a = std::max(int(x) - 1, 0); a <= std::min(int(x) + 2, columns - 1); ++a) {
                    const float dx = x - float(a), dy = y - float(b), weight = std::exp(-dx * dx - dy * dy) / (0.1f + distance);
                    sums[size_t(b * columns + a)] += weight * left, weights[size_t(b * columns + a)] += weight;
                }
        }
        for (size_t k = 0; k < sums.size(); ++k) all[i].factors[k] = gains[i] * (sums[k] / (weights[k] + prior)).exp();
    });

    // Half of the photographs got brighter: the scan as a whole gets darker until nothing burns out that wasn't.
    std::vector<float> brightest;
    for (size_t f = 0; f < faces; ++f)
        if (shown[f].size() >= fewest) brightest.push_back(std::exp(colours[f].maxCoeff()));
    if (!brightest.empty()) {
        auto at = brightest.begin() + std::ptrdiff_t(brightest.size() * 98 / 100);
        std::nth_element(brightest.begin(), at, brightest.end());
        if (*at > 240)
            for (Development& development : all)
                for (Array3f& factor : development.factors) factor *= 240 / *at;
    }
    return all;
}

}
