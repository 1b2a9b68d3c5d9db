#pragma once

#include <cstddef>
#include <functional>

/// Runs `work`, whose parallel loops then use at most `threads` threads: for what may take its time while a picture must not.
void withFewThreads(size_t threads, const std::function<void()>& work);
