#pragma once

/// Compiles a hot function over plain arrays once more for newer processors; the program takes the best that it can run:
///     [[TARGET_CLONES("arch=x86-64-v3")]] void add(const float* a, float* sums, int count);
/// The choice is made before the thread sanitizer has begun, which ends the program. There only the plain one remains.
#ifdef __SANITIZE_THREAD__
#define TARGET_CLONES(...)
#else
#define TARGET_CLONES(...) gnu::target_clones(__VA_ARGS__, "default")
#endif
