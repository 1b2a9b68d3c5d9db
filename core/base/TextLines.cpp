#include "core/base/TextLines.h"

#include "core/base/Parallel.h"

#include <algorithm>
#include <memory>
#include <tbb/parallel_pipeline.h>

bool writeLines(OutputFile& file, size_t count,
                const std::function<void(std::string& text, size_t begin, size_t end)>& append) {
    constexpr size_t block = 16384;
    const size_t inFlight = parallelThreads() * 2;
    std::vector<std::string> buffers(inFlight);  // block i uses buffer i % inFlight: no more are ever alive
    size_t next = 0;
    tbb::parallel_pipeline(
        inFlight,
        tbb::make_filter<void, size_t>(tbb::filter_mode::serial_in_order,
                                       [&](tbb::flow_control& control) {
                                           if (next >= count || !file.ok()) control.stop();
                                           return std::exchange(next, next + block);
                                       }) &
            tbb::make_filter<size_t, size_t>(tbb::filter_mode::parallel,
                                             [&](size_t begin) {
                                                 std::string& text = buffers[begin / block % inFlight];
                                                 text.clear();
                                                 append(text, begin, std::min(begin + block, count));
                                                 return begin;
                                             }) &
            tbb::make_filter<size_t, void>(tbb::filter_mode::serial_in_order, [&](size_t begin) {
                file.write(buffers[begin / block % inFlight]);
            }));
    return file.ok();
}
