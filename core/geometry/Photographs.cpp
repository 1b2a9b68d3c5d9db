/*
 * Lists the frames that have a picture, then reads and passes them on in parallel. `use` runs on
 * several threads at once, in no fixed order.
 */
#include "core/geometry/Photographs.h"

#include "core/base/Log.h"
#include "core/base/Parallel.h"

#include <atomic>

size_t forEachPhotograph(const std::vector<FrameData>& frames, const std::function<void(size_t, Pixels8&)>& use, const Job& job) {
    std::vector<size_t> photographed;
    for (size_t i = 0; i < frames.size(); ++i)
        if (!frames[i].imagePath.empty()) photographed.push_back(i);
    std::atomic<size_t> used = 0, done = 0;
    parallelFor(photographed.size(), [&](size_t i) {
        if (job.cancelled()) return;
        const FrameData& frame = frames[photographed[i]];
        if (auto picture = readImage(frame.imagePath)) {
            use(photographed[i], *picture);
            ++used;
        } else {
            logLine("Left out a photograph: " + picture.reason());
        }
        // Unreadable pictures count towards progress too, so it still reaches 1.
        job.report(float(++done) / float(photographed.size()));
    });
    return used;
}
