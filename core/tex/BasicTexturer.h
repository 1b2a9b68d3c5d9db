#pragma once

#include <stdexcept>
#include <string>

/// Another way of texturing that was begun and never finished: every use ends with an error.
class BasicTexturer {
public:
    [[noreturn]] void load_frames(const std::string& /*folder*/, const char* /*option*/) {
        throw std::runtime_error("fixme basic texturer");
    }
};
