#pragma once

#include <cstddef>
#include <string_view>
#include <vector>

// Text by character: what a reader takes for one, such as a letter with its accents or a flag, however many bytes it has.

/// The byte at which each character begins, and last the text's size. Bytes that are no UTF-8 count as characters of their own.
std::vector<size_t> characterStarts(std::string_view text);

/// The characters from number `from` up to, without, number `upTo`. std::out_of_range when the text has none such.
std::string_view substring(std::string_view text, size_t from, size_t upTo);
/// All from number `from` on.
std::string_view suffix(std::string_view text, size_t from);
/// The text's beginning: as many whole characters as have room in `most` bytes.
std::string_view withinBytes(std::string_view text, size_t most);
