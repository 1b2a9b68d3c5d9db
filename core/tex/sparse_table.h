#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace tex {

/// The data costs: for each face the views that see it, each with a cost from 0 (best) to 1.
class SparseTable {
public:
    struct Entry {
        uint16_t view;
        float cost;
        bool operator==(const Entry&) const = default;
    };

    SparseTable(size_t faces, size_t views) : column_data_(faces), views_(views) {}

    size_t faces() const { return column_data_.size(); }
    size_t views() const { return views_; }

    /// Appends an entry; a pair is set once at most. Threads may fill different faces at the same time.
    void set_value(size_t face, uint16_t view, float cost) { column_data_[face].push_back({view, cost}); }
    void reserve(size_t face, size_t entries) { column_data_[face].reserve(entries); }

    /// The views that see `face`, in the order they were set: ascending in a texturing run.
    std::span<const Entry> column(size_t face) const { return column_data_[face]; }

private:
    std::vector<std::vector<Entry>> column_data_;
    size_t views_;
};

}
