#include "core/mvicp/OffsetVotes.h"

#include "core/base/TargetClones.h"

#include <algorithm>
#include <cstring>

namespace mvicp {
namespace {
constexpr int lanes = 8;   // summed up side by side, so that every processor comes to the same result

using Floats [[gnu::vector_size(lanes * sizeof(float))]] = float;
using Ints [[gnu::vector_size(lanes * sizeof(int))]] = int;

struct Columns {
    const float* of[10];
};

[[TARGET_CLONES("arch=x86-64-v3")]]
void addSupport(const Columns& votes, int begin, int end, const float* own, float squaredRadius, float* sums) {
    Floats sum;
    std::memcpy(&sum, sums, sizeof sum);
    for (int block = begin; block < end; block += lanes) {
        Floats squared[3] = {}, values;   // distances of offsets, sources and targets
        for (int i = 0; i < 9; ++i) {
            std::memcpy(&values, votes.of[i] + block, sizeof values);
            values -= own[i];
            squared[i / 3] += values * values;
        }
        const Ints inside = Ints{0, 1, 2, 3, 4, 5, 6, 7} < end - block;
        const Ints counts = inside & (squared[0] < squaredRadius) & (squared[1] >= squaredRadius) & (squared[2] >= squaredRadius);
        Ints weights;
        std::memcpy(&weights, votes.of[9] + block, sizeof weights);
        sum += Floats(weights & counts);
    }
    std::memcpy(sums, &sum, sizeof sum);
}
}

OffsetVotes::OffsetVotes(const std::vector<OffsetVote>& votes, float radius) : votes_(votes.size()), places_(votes.size()) {
    Eigen::Vector3f most = corner_ = votes[0].offset().cast<float>();
    for (const OffsetVote& vote : votes) corner_ = corner_.cwiseMin(vote.offset().cast<float>()), most = most.cwiseMax(vote.offset().cast<float>());
    cell_ = std::max(radius / 2, (most - corner_).maxCoeff() / 100);
    cells_ = ((most - corner_) / cell_).array().cast<int>() + 1;

    std::vector<uint32_t> cellOf(votes.size());
    starts_.assign(size_t(cells_.prod()) + 1, 0);
    for (size_t i = 0; i < votes.size(); ++i) {
        const Eigen::Array3i at = ((votes[i].offset().cast<float>() - corner_) / cell_).array().cast<int>().min(cells_ - 1);
        cellOf[i] = uint32_t((at.z() * cells_.y() + at.y()) * cells_.x() + at.x());
        ++starts_[cellOf[i] + 1];
    }
    for (size_t cell = 1; cell < starts_.size(); ++cell) starts_[cell] += starts_[cell - 1];
    std::vector<uint32_t> next = starts_;
    for (auto& column : columns_) column.resize(votes.size() + lanes);
    for (size_t i = 0; i < votes.size(); ++i) {
        const uint32_t place = places_[i] = next[cellOf[i]]++;
        votes_[place] = uint32_t(i);
        const Eigen::Vector3d offset = votes[i].offset();
        for (int axis = 0; axis < 3; ++axis) {
            columns_[size_t(axis)][place] = float(offset[axis]);
            columns_[size_t(axis) + 3][place] = float(votes[i].source[axis]);
            columns_[size_t(axis) + 6][place] = float(votes[i].target[axis]);
        }
        columns_[9][place] = float(votes[i].weight);
    }
}

template <class Visit>
void OffsetVotes::visitRuns(const Eigen::Vector3f& offset, float radius, Visit&& visit) const {
    const Eigen::Vector3f least = offset - corner_ - Eigen::Vector3f::Constant(radius), most = offset - corner_ + Eigen::Vector3f::Constant(radius);
    const Eigen::Array3i first = (least / cell_).array().floor().cast<int>().max(0), last = (most / cell_).array().floor().cast<int>().min(cells_ - 1);
    if ((first > last).any()) return;
    for (int z = first.z(); z <= last.z(); ++z)
        for (int y = first.y(); y <= last.y(); ++y) {
            const size_t row = size_t(z * cells_.y() + y) * size_t(cells_.x());
            const uint32_t begin = starts_[row + size_t(first.x())], end = starts_[row + size_t(last.x()) + 1];
            if (begin < end) visit(int(begin), int(end));
        }
}

float OffsetVotes::support(size_t vote, float radius) const {
    const size_t place = places_[vote];
    Columns columns;
    float own[9], sums[lanes] = {};
    for (size_t i = 0; i < 10; ++i) columns.of[i] = columns_[i].data();
    for (size_t i = 0; i < 9; ++i) own[i] = columns_[i][place];
    visitRuns({own[0], own[1], own[2]}, radius, [&](int begin, int end) { addSupport(columns, begin, end, own, radius * radius, sums); });
    float sum = 0;
    for (const float one : sums) sum += one;
    return sum;
}

void OffsetVotes::near(const Eigen::Vector3d& offset, float radius, std::vector<uint32_t>& found) const {
    found.clear();
    visitRuns(offset.cast<float>(), radius, [&](int begin, int end) { found.insert(found.end(), votes_.begin() + begin, votes_.begin() + end); });
}

}
