#pragma once

#include <functional>

/// Runs `work` in a process that dies right after so many changes of names on disk. False when it came to its end.
bool dies(int calls, const std::function<void()>& work);
