#pragma once

#include <string>

/// A new random identifier: "3F2504E0-4F89-41D3-9A0C-0305E82C3301".
std::string newUuid();
/// Whether a text is one, in capitals or small letters.
bool isUuid(const std::string& text);
