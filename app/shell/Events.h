#pragma once

#include "core/base/Log.h"

/// Notes that the user did something, in the diagnostics.
inline void logEvent(const char* name) { logFormat("[event] %s", name); }
