#include "core/base/Uuid.h"

#include <cctype>
#include <random>

bool isUuid(const std::string& text) {
    if (text.size() != 36) return false;
    for (size_t i = 0; i < text.size(); ++i)
        if (i == 8 || i == 13 || i == 18 || i == 23 ? text[i] != '-' : !std::isxdigit(static_cast<unsigned char>(text[i]))) return false;
    return true;
}

std::string newUuid() {
    std::random_device random;
    std::string text = "xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx";
    for (char& c : text)
        if (c == 'x') c = "0123456789ABCDEF"[random() % 16];
        else if (c == 'y') c = "89AB"[random() % 4];
    return text;
}
