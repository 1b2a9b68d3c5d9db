/*
 * Finds, for the descriptors of two views, the greatest and second greatest dot product with the
 * other view and the index of the greatest. findNearestBothWays packs both sides into 32-bit words
 * and lets one of the multipliers from ways() form the products; lookThrough folds them into
 * running bests for rows and columns together, so one pass serves both directions. Product and
 * index share a 32-bit key, so one comparison settles both, and the index width limits the number
 * of descriptors. The packing buffers belong to the calling thread.
 */
#include "core/sfm/NearestNeighbor.h"

#include "core/base/TargetClones.h"

#include <immintrin.h>

// The descriptors of the first view are rows, those of the second columns. Tiles of 4 × 64 products are formed in
// registers and looked through at once; 16 rows use a block of columns while it lies in the nearest cache.
namespace sfm {
namespace {
constexpr int tileRows = 4, tileColumns = 64, groupRows = 16;
// 15 bits leave 17 for the product in a 32-bit key, and indices may go up to 32767.
constexpr int indexBits = 15;
static_assert(1 << indexBits == mostDescriptorsBothWays);

/// A step of the products takes this many values of each descriptor, which fill 32 bits.
using Tile = int32_t[tileRows][tileColumns];

/// How one kind of processor multiplies: 8-bit numbers take one side as unsigned, the other as signed.
struct Way {
    int step;
    void (*multiply)(const int32_t* rows, const int32_t* columns, int steps, const int32_t* start, Tile& tile);
};

[[gnu::target("avx512f,avx512bw,avx512vl,avx512vnni")]]
void multiply8(const int32_t* rows, const int32_t* columns, int steps, const int32_t* start, Tile& tile) {
    // Sixteen registers of sums, four of column values and one row value make 21 of the 32 that
    // AVX-512 offers, so the sums can stay in registers through the steps.
    __m512i sums[tileRows][4];
    for (int r = 0; r < tileRows; ++r)
        for (int c = 0; c < 4; ++c) sums[r][c] = _mm512_loadu_si512(start + 16 * c);
    for (int k = 0; k < steps; ++k, columns += tileColumns) {
        __m512i values[4];
        for (int c = 0; c < 4; ++c) values[c] = _mm512_loadu_si512(columns + 16 * c);
        for (int r = 0; r < tileRows; ++r) {
            const __m512i row = _mm512_set1_epi32(rows[r * steps + k]);
            // The instruction takes its first factor as unsigned bytes and its second as signed
            // ones, which is why columns have to be unsigned and rows signed.
            for (int c = 0; c < 4; ++c) sums[r][c] = _mm512_dpbusd_epi32(sums[r][c], values[c], row);
        }
    }
    for (int r = 0; r < tileRows; ++r)
        for (int c = 0; c < 4; ++c) _mm512_storeu_si512(&tile[r][16 * c], sums[r][c]);
}

[[gnu::target("avx2")]]
void multiply16(const int32_t* rows, const int32_t* columns, int steps, const int32_t* start, Tile& tile) {
    // AVX2 has 16 registers: 16 columns at a time need 8 for sums, 2 for values and 1 for the row.
    // The multiplication reads signed 16-bit numbers, so unsigned descriptors must stay below
    // 32768.
    for (int part = 0; part < tileColumns; part += 16) {
        __m256i sums[tileRows][2];
        for (int r = 0; r < tileRows; ++r)
            for (int c = 0; c < 2; ++c) sums[r][c] = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(start + part + 8 * c));
        for (int k = 0; k < steps; ++k) {
            const auto* values = reinterpret_cast<const __m256i*>(columns + k * tileColumns + part);
            const __m256i left = _mm256_loadu_si256(values), right = _mm256_loadu_si256(values + 1);
            for (int r = 0; r < tileRows; ++r) {
                const __m256i row = _mm256_set1_epi32(rows[r * steps + k]);
                sums[r][0] = _mm256_add_epi32(sums[r][0], _mm256_madd_epi16(left, row));
                sums[r][1] = _mm256_add_epi32(sums[r][1], _mm256_madd_epi16(right, row));
            }
        }
        for (int r = 0; r < tileRows; ++r)
            for (int c = 0; c < 2; ++c) _mm256_storeu_si256(reinterpret_cast<__m256i*>(&tile[r][part + 8 * c]), sums[r][c]);
    }
}

/// The same for any processor of this family.
void multiplyAnywhere(const int32_t* rows, const int32_t* columns, int steps, const int32_t* start, Tile& tile) {
    for (int part = 0; part < tileColumns; part += 4)
        for (int r = 0; r < tileRows; ++r) {
            __m128i sum = _mm_loadu_si128(reinterpret_cast<const __m128i*>(start + part));
            for (int k = 0; k < steps; ++k) {
                const __m128i values = _mm_loadu_si128(reinterpret_cast<const __m128i*>(columns + k * tileColumns + part));
                sum = _mm_add_epi32(sum, _mm_madd_epi16(values, _mm_set1_epi32(rows[r * steps + k])));
            }
            _mm_storeu_si128(reinterpret_cast<__m128i*>(&tile[r][part]), sum);
        }
}

// The widest way comes first, and the last needs no test. The processor number of
// findNearestBothWays is an index into this list.
const std::vector<Way>& ways() {
    static const std::vector<Way> all = [] {
        std::vector<Way> ways;
        if (__builtin_cpu_supports("avx512vnni")) ways.push_back({4, multiply8});
        if (__builtin_cpu_supports("avx2")) ways.push_back({2, multiply16});
        ways.push_back({2, multiplyAnywhere});
        return ways;
    }();
    return all;
}

/// Packs values into 32 bits each, after adding `shift` where they are 8 bits wide.
template <class T>
int32_t packed(const T* values, int step, int shift) {
    // The first value goes into the lowest bits on both sides, so equal positions meet in the
    // product. With a shift of -128, 200 becomes 72 and 50 becomes -78; after the shift a value
    // must fit 8 bits.
    uint32_t word = 0;
    for (int i = 0; i < step; ++i) word |= step == 4 ? uint32_t(uint8_t(values[i] + shift)) << (8 * i) : uint32_t(uint16_t(values[i])) << (16 * i);
    return int32_t(word);
}

/// The two best so far, as the product with the index behind it: a greater key is a better or a later one.
struct Keys {
    std::vector<uint32_t> best, second;
    explicit Keys(int count) : best(size_t(count)), second(size_t(count)) {}
};

[[TARGET_CLONES("arch=x86-64-v4", "arch=x86-64-v3")]]
void lookThrough(const Tile& tile, uint32_t firstRow, uint32_t firstColumn, uint32_t* __restrict rowBest, uint32_t* __restrict rowSecond,
                 uint32_t* __restrict columnBest, uint32_t* __restrict columnSecond) {
    for (int r = 0; r < tileRows; ++r, rowBest += tileColumns, rowSecond += tileColumns) {
        const uint32_t row = firstRow + uint32_t(r);
        for (int c = 0; c < tileColumns; ++c) {
            int32_t product = tile[r][c];
            // Products are held to 0 to 131071, or their upper bits would be lost in the key. 1000
            // at column 5 gives 1000 · 32768 + 5 = 32768005; of equal products, the higher index
            // wins.
            product = product < 0 ? 0 : product;
            product = product > (1 << 17) - 1 ? (1 << 17) - 1 : product;
            const uint32_t key = uint32_t(product) << indexBits, forRow = key | (firstColumn + uint32_t(c)), forColumn = key | row;
            // The loser against the old best is a candidate for second place, so it is taken
            // before the best is overwritten. Keeping a row's best separately for the tile's
            // columns makes the passes of this loop independent.
            const uint32_t lessOfRow = forRow < rowBest[c] ? forRow : rowBest[c];
            rowBest[c] = forRow > rowBest[c] ? forRow : rowBest[c];
            rowSecond[c] = lessOfRow > rowSecond[c] ? lessOfRow : rowSecond[c];
            const uint32_t lessOfColumn = forColumn < columnBest[c] ? forColumn : columnBest[c];
            columnBest[c] = forColumn > columnBest[c] ? forColumn : columnBest[c];
            columnSecond[c] = lessOfColumn > columnSecond[c] ? lessOfColumn : columnSecond[c];
        }
    }
}

NearestTwo told(uint32_t best, uint32_t second) {
    // A key that nothing has raised reads as product 0 at index 0.
    return {int(best >> indexBits), int(second >> indexBits), int(best & ((1u << indexBits) - 1))};
}
}

size_t processorsToMatchWith() { return ways().size(); }

template <class T>
void findNearestBothWays(const T* first, int count_1, const T* second, int count_2, int length,
                         std::vector<NearestTwo>* nearest_1, std::vector<NearestTwo>* nearest_2, size_t processor) {
    nearest_1->assign(size_t(count_1), {}), nearest_2->assign(size_t(count_2), {});
    if (!count_1 || !count_2) return;
    const Way& way = ways().at(processor);
    // length has to be a multiple of the step, or the remainder would be missing from the
    // products: 128 values make 32 steps of 4.
    const int steps = length / way.step;
    // Where the processor wants one side signed and the other not, one is shifted by 128 and the sum put right.
    const bool shifted = way.step == 4;
    // Unsigned descriptors have their rows lowered, signed ones their columns raised. From (r -
    // 128) · c, adding 128 times the sum of c restores r · c.
    const int rowShift = shifted && !std::is_signed_v<T> ? -128 : 0, columnShift = shifted && std::is_signed_v<T> ? 128 : 0;
    auto sum = [&](const T* values) {
        int total = 0;
        for (int k = 0; k < length; ++k) total += values[k];
        return total;
    };
    auto padded = [](int count, int unit) { return (count + unit - 1) / unit * unit; };

    const int rows = padded(count_1, groupRows), columns = padded(count_2, tileColumns);
    static thread_local std::vector<int32_t> packedRows, packedColumns, rowTerms, columnTerms;
    // Fills up the last group and the last tile. It is shifted and corrected like a real
    // descriptor, so its products come to 0.
    const std::vector<T> nothing(size_t(length), T(0));
    packedRows.resize(size_t(rows) * size_t(steps)), packedColumns.resize(size_t(columns) * size_t(steps));
    rowTerms.resize(size_t(rows)), columnTerms.resize(size_t(columns));
    for (int i = 0; i < rows; ++i) {
        const T* values = i < count_1 ? first + size_t(i) * size_t(length) : nothing.data();
        for (int k = 0; k < steps; ++k) packedRows[size_t(i) * size_t(steps) + size_t(k)] = packed(values + k * way.step, way.step, rowShift);
        rowTerms[size_t(i)] = columnShift ? -columnShift * sum(values) : 0;
    }
    for (int j = 0; j < columns; ++j) {
        const T* values = j < count_2 ? second + size_t(j) * size_t(length) : nothing.data();
        // With 32 steps, column 70 starts at 64 · 32 + 6 = 2054 and goes on every 64 words, so one
        // step of 64 columns lies together for loading.
        int32_t* block = packedColumns.data() + size_t(j / tileColumns * tileColumns) * size_t(steps) + j % tileColumns;
        for (int k = 0; k < steps; ++k) block[k * tileColumns] = packed(values + k * way.step, way.step, columnShift);
        columnTerms[size_t(j)] = rowShift ? -rowShift * sum(values) : 0;
    }

    Keys ofColumns(columns), ofRows(groupRows * tileColumns);   // a row's best for each of the tile's columns
    Tile tile;
    for (int group = 0; group < count_1; group += groupRows) {
        // Row bests begin afresh with a group, while column bests run on through the groups.
        std::fill(ofRows.best.begin(), ofRows.best.end(), 0), std::fill(ofRows.second.begin(), ofRows.second.end(), 0);
        for (int column = 0; column < columns; column += tileColumns)
            for (int r = 0; r < groupRows; r += tileRows) {
                const int row = group + r;
                // The column correction goes in as the starting sum; the row correction differs
                // from row to row and is added afterwards.
                way.multiply(&packedRows[size_t(row) * size_t(steps)], &packedColumns[size_t(column) * size_t(steps)], steps, &columnTerms[size_t(column)], tile);
                if (columnShift)
                    for (int i = 0; i < tileRows; ++i)
                        for (int32_t& product : tile[i]) product += rowTerms[size_t(row + i)];
                lookThrough(tile, uint32_t(row), uint32_t(column), &ofRows.best[size_t(r * tileColumns)], &ofRows.second[size_t(r * tileColumns)],
                            &ofColumns.best[size_t(column)], &ofColumns.second[size_t(column)]);
            }
        for (int r = 0; r < groupRows && group + r < count_1; ++r) {
            uint32_t best = 0, next = 0;
            for (int c = r * tileColumns; c < (r + 1) * tileColumns; ++c) {
                // Merges the 64 partial results of a row. With best 900, next 850, a partial best
                // of 950 and a partial second of 920, next becomes 920 and best 950; next goes
                // first because it needs the old best.
                next = std::max({next, std::min(best, ofRows.best[size_t(c)]), ofRows.second[size_t(c)]});
                best = std::max(best, ofRows.best[size_t(c)]);
            }
            (*nearest_1)[size_t(group + r)] = told(best, next);
        }
    }
    for (int j = 0; j < count_2; ++j) (*nearest_2)[size_t(j)] = told(ofColumns.best[size_t(j)], ofColumns.second[size_t(j)]);
}

// The template is defined here, so a further element type needs a line of its own.
template void findNearestBothWays(const uint16_t*, int, const uint16_t*, int, int, std::vector<NearestTwo>*, std::vector<NearestTwo>*, size_t);
template void findNearestBothWays(const int16_t*, int, const int16_t*, int, int, std::vector<NearestTwo>*, std::vector<NearestTwo>*, size_t);

}
