#include "core/tex/block_bin.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

namespace tex {
namespace {

// A row of blocks, one bit each.
using Row = std::vector<uint64_t>;

// Moves all bits towards the first; what comes in at the end counts as taken.
void shift(const Row& from, int by, Row& to) {
    const size_t words = size_t(by) / 64, bits = size_t(by) % 64, size = from.size();
    for (size_t i = 0; i < size; ++i) {
        const uint64_t low = i + words < size ? from[i + words] : ~0ull, high = i + words + 1 < size ? from[i + words + 1] : ~0ull;
        to[i] = bits ? low >> bits | high << (64 - bits) : low;
    }
}

struct Run { int row, first, length; };

std::vector<Run> runsOf(const BlockShape& shape) {
    std::vector<Run> runs;
    for (int y = 0; y < shape.rows(); ++y)
        for (int x = 0; x < shape.columns(); ++x) {
            if (!shape.taken().at(x, y)) continue;
            if (x > 0 && shape.taken().at(x - 1, y)) ++runs.back().length;
            else runs.push_back({y, x, 1});
        }
    return runs;
}

// The blocks of a square.
class Square {
public:
    explicit Square(int side) : side_(side), rows_(size_t(side), Row(size_t(side + 63) / 64, 0)) {
        blocked_ = run_ = moved_ = Row(rows_[0].size());
        for (Row& row : rows_)
            if (side % 64) row.back() = ~0ull << side % 64;
    }

    std::optional<Eigen::Vector2i> insert(const BlockShape& shape) {
        const std::vector<Run> runs = runsOf(shape);
        while (firstFree_ < side_ && isFull(rows_[size_t(firstFree_)])) ++firstFree_;
        for (int y = firstFree_; y + shape.rows() <= side_; ++y) {
            const int x = firstGap(runs, y);
            if (x < 0) continue;
            for (const Run& run : runs)
                for (int i = x + run.first, end = i + run.length; i < end; ++i)
                    rows_[size_t(y + run.row)][size_t(i) / 64] |= 1ull << i % 64;
            return Eigen::Vector2i(x, y);
        }
        return {};
    }

private:
    static bool isFull(const Row& row) { return std::all_of(row.begin(), row.end(), [](uint64_t word) { return word == ~0ull; }); }

    // The first column at which no run meets a taken block, or -1.
    int firstGap(const std::vector<Run>& runs, int y) {
        std::fill(blocked_.begin(), blocked_.end(), 0);
        for (const Run& run : runs) {
            shift(rows_[size_t(y + run.row)], run.first, run_);
            for (int covered = 1; covered < run.length;) {   // each round doubles how many blocks a bit stands for
                const int step = std::min(covered, run.length - covered);
                shift(run_, step, moved_);
                for (size_t i = 0; i < run_.size(); ++i) run_[i] |= moved_[i];
                covered += step;
            }
            for (size_t i = 0; i < run_.size(); ++i) blocked_[i] |= run_[i];
            if (isFull(blocked_)) return -1;
        }
        for (size_t i = 0; i < blocked_.size(); ++i)
            if (~blocked_[i]) return int(i) * 64 + std::countr_one(blocked_[i]);
        return -1;
    }

    int side_, firstFree_ = 0;
    std::vector<Row> rows_;
    Row blocked_, run_, moved_;
};

}

void BlockShape::add(int min_x, int min_y, int max_x, int max_y) {
    const int x0 = std::max(min_x, 0) / block, x1 = std::min((max_x - 1) / block, columns() - 1);
    for (int y = std::max(min_y, 0) / block; y <= std::min((max_y - 1) / block, rows() - 1); ++y)
        for (int x = x0; x <= x1; ++x) taken_.at(x, y) = 1;
}

void BlockShape::add(const Eigen::Vector2f& a, const Eigen::Vector2f& b, const Eigen::Vector2f& c, float margin) {
    const float top = std::min({a.y(), b.y(), c.y()}) - margin, bottom = std::max({a.y(), b.y(), c.y()}) + margin;
    for (int y = std::max(int(top) / block, 0); y < rows() && float(y * block) <= bottom; ++y) {
        // How far the triangle reaches to both sides within this row of blocks.
        const float from = float(y * block) - margin, to = float((y + 1) * block) + margin;
        float low = INFINITY, high = -INFINITY;
        for (auto [p, q] : {std::pair{a, b}, {b, c}, {c, a}}) {
            if (std::max(p.y(), q.y()) < from || std::min(p.y(), q.y()) > to) continue;
            const float way = q.y() - p.y();
            const float s = way != 0 ? (std::clamp(p.y(), from, to) - p.y()) / way : 0;
            const float t = way != 0 ? (std::clamp(q.y(), from, to) - p.y()) / way : 1;
            for (float at : {s, t}) low = std::min(low, std::lerp(p.x(), q.x(), at)), high = std::max(high, std::lerp(p.x(), q.x(), at));
        }
        if (low <= high) add(int(std::floor(low - margin)), y * block, int(std::ceil(high + margin)) + 1, (y + 1) * block);
    }
}

int BlockShape::count() const { return std::accumulate(taken_.data.begin(), taken_.data.end(), 0); }

std::optional<std::vector<Eigen::Vector2i>> pack(const std::vector<BlockShape>& shapes, int side, const Job& job) {
    std::vector<int> counts;
    for (const BlockShape& shape : shapes) counts.push_back(shape.count());
    std::vector<uint32_t> order(shapes.size());
    std::iota(order.begin(), order.end(), 0u);
    std::stable_sort(order.begin(), order.end(), [&](uint32_t a, uint32_t b) { return counts[a] > counts[b]; });
    const int across = side / BlockShape::block;
    if (std::accumulate(counts.begin(), counts.end(), int64_t(0)) > int64_t(across) * across) return {};
    Square square(across);
    std::vector<Eigen::Vector2i> places(shapes.size());
    for (size_t i = 0; i < order.size(); ++i) {
        const auto place = square.insert(shapes[order[i]]);
        if (!place || (i % 256 == 0 && job.cancelled())) return {};
        places[order[i]] = BlockShape::block * *place;
    }
    return places;
}

}
