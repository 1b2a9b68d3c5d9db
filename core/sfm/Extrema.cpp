/*
 * Finds the pixels of the middle image that stand out from their neighbours in three images,
 * taking the size from the middle one alone. For each inner row, spanRows reduces the eight
 * surrounding rows to a highest and a lowest value per column. markRow then weighs each pixel
 * against three columns of those and its two side neighbours, and findExtrema reports the marks
 * from left to right. The buffers are overwritten for each row.
 */
#include "core/sfm/Extrema.h"

#include "core/base/TargetClones.h"

namespace sfm {
namespace {
/// The highest and lowest of eight rows at each column.
[[TARGET_CLONES("arch=x86-64-v3")]]
void spanRows(const float* const (&rows)[8], int width, float* __restrict most, float* __restrict least) {
    const float *a = rows[0], *b = rows[1], *c = rows[2], *d = rows[3], *e = rows[4], *f = rows[5], *g = rows[6], *h = rows[7];
    auto high = [](float a, float b) { return a > b ? a : b; };
    auto low = [](float a, float b) { return a < b ? a : b; };
    for (int x = 0; x < width; ++x) {
        most[x] = high(high(high(a[x], b[x]), high(c[x], d[x])), high(high(e[x], f[x]), high(g[x], h[x])));
        least[x] = low(low(low(a[x], b[x]), low(c[x], d[x])), low(low(e[x], f[x]), low(g[x], h[x])));
    }
}

/// Marks what stands out from those and from its own row: 1 above, 2 below.
[[TARGET_CLONES("arch=x86-64-v3")]]
void markRow(const float* row, const float* most, const float* least, int width, int* __restrict marks) {
    auto high = [](float a, float b) { return a > b ? a : b; };
    auto low = [](float a, float b) { return a < b ? a : b; };
    for (int x = 1; x < width - 1; ++x) {
        const float above = high(high(row[x - 1], row[x + 1]), high(most[x], high(most[x - 1], most[x + 1])));
        const float below = low(low(row[x - 1], row[x + 1]), low(least[x], low(least[x - 1], least[x + 1])));
        // Both comparisons are strict, so a pixel that equals a neighbour gets 0 and a flat patch
        // reports nothing.
        marks[x] = row[x] > above ? 1 : row[x] < below ? 2 : 0;
    }
}
}

void findExtrema(const PixelsF& finer, const PixelsF& middle, const PixelsF& coarser, const std::function<void(int, int, bool)>& found) {
    const int width = middle.width;
    std::vector<float> most(size_t(width), 0.f), least(most);
    std::vector<int> marks(size_t(width), 0);
    for (int y = 1; y < middle.height - 1; ++y) {
        // The tested row is left out, since no pixel lies above itself. Eight rows of three
        // columns and the two side pixels make 26 neighbours.
        const float* const around[8] = {finer.row(y - 1), finer.row(y), finer.row(y + 1), middle.row(y - 1), middle.row(y + 1),
                                        coarser.row(y - 1), coarser.row(y), coarser.row(y + 1)};
        spanRows(around, width, most.data(), least.data());
        markRow(middle.row(y), most.data(), least.data(), width, marks.data());
        for (int x = 1; x < width - 1; ++x)
            if (marks[size_t(x)]) found(x, y, marks[size_t(x)] == 1);
    }
}

}
