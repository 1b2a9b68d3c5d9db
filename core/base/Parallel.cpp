#include "core/base/FewThreads.h"
#include "core/base/Parallel.h"

#include <algorithm>
#include <omp.h>
#include <tbb/blocked_range.h>
#include <tbb/parallel_for.h>
#include <tbb/task_arena.h>

void parallelRanges(size_t count, size_t grain, const std::function<void(size_t, size_t)>& body) {
    grain = std::max<size_t>(grain, 1);
    if (count <= grain) {
        if (count) body(0, count);
        return;
    }
    // A library called from the body must not open a team of its own on each of our threads.
    struct OneThreadInside {
        int before = omp_get_max_threads();
        OneThreadInside() { omp_set_num_threads(1); }
        ~OneThreadInside() { omp_set_num_threads(before); }
    };
    tbb::parallel_for(tbb::blocked_range<size_t>(0, count, grain), [&](const tbb::blocked_range<size_t>& range) {
        OneThreadInside guard;
        body(range.begin(), range.end());
    });
}

void withFewThreads(size_t threads, const std::function<void()>& work) {
    tbb::task_arena arena(int(std::clamp<size_t>(threads, 1, parallelThreads())));
    arena.execute(work);
}

size_t parallelThreads() { return size_t(tbb::this_task_arena::max_concurrency()); }
