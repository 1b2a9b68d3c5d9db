#include "core/tex/texture_patch.h"

#include <Eigen/SparseCholesky>
#include <array>
#include <cassert>

namespace tex {
namespace {

// Changes the solved pixels of `dest` so that neighbours differ by as much as in `src`. The other pixels of
// the mask are known and stand on the right-hand side, which leaves a symmetric system.
void poisson_blend(const PixelsF& src, const Pixels8& mask, PixelsF& dest) {
    assert(src.data.size() == dest.data.size() && 3 * mask.data.size() == dest.data.size());
    std::vector<int> equation(mask.data.size(), -1);
    std::vector<size_t> pixels;
    for (size_t i = 0; i < equation.size(); ++i)
        if (mask.data[i] == TexturePatch::solved) equation[i] = int(pixels.size()), pixels.push_back(i);
    if (pixels.empty()) return;

    constexpr double hold = 1e-6;  // keeps pixels that no known one bounds where they are
    const auto width = size_t(mask.width);
    std::vector<Eigen::Triplet<double>> entries;
    entries.reserve(3 * pixels.size());
    Eigen::MatrixX3d right(pixels.size(), 3);
    for (int u = 0; u < int(pixels.size()); ++u) {
        size_t i = pixels[size_t(u)], x = i % width, y = i / width;
        auto colour = [&](const PixelsF& image, size_t at) { return Eigen::RowVector3f::Map(&image.data[3 * at]).cast<double>(); };
        double diagonal = hold;
        Eigen::RowVector3d sum = hold * colour(dest, i);
        auto neighbour = [&](bool exists, size_t n) {
            if (!exists || mask.data[n] == TexturePatch::unchanged) return;
            ++diagonal;
            sum += colour(src, i) - colour(src, n);
            if (equation[n] < 0) sum += colour(dest, n);
            else if (equation[n] < u) entries.emplace_back(u, equation[n], -1);
        };
        neighbour(y > 0, i - width);
        neighbour(x > 0, i - 1);
        neighbour(x + 1 < width, i + 1);
        neighbour(i + width < mask.data.size(), i + width);
        entries.emplace_back(u, u, diagonal);
        right.row(u) = sum;
    }
    Eigen::SparseMatrix<double> matrix(Eigen::Index(pixels.size()), Eigen::Index(pixels.size()));
    matrix.setFromTriplets(entries.begin(), entries.end());
    Eigen::SimplicialLLT<Eigen::SparseMatrix<double>> solver(matrix);
    if (solver.info() != Eigen::Success) return;
    Eigen::MatrixX3d solution = solver.solve(right);
    for (size_t u = 0; u < pixels.size(); ++u)
        for (size_t c = 0; c < 3; ++c) dest.data[3 * pixels[u] + c] = float(solution(Eigen::Index(u), Eigen::Index(c)));
}

}

void TexturePatch::blend(const PixelsF& orig) {
    poisson_blend(orig, blending_mask, image);
    for (size_t i = 0; i < blending_mask.data.size(); ++i)
        if (blending_mask.data[i] == fringe) validity_mask.data[i] = 0;
}

}
