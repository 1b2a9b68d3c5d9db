#include "core/base/CharacterText.h"

#include <algorithm>
#include <memory>
#include <stdexcept>
#include <unicode/ubrk.h>
#include <unicode/utext.h>

std::vector<size_t> characterStarts(std::string_view text) {
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UText, decltype(&utext_close)> opened(utext_openUTF8(nullptr, text.data(), int64_t(text.size()), &error), utext_close);
    const std::unique_ptr<UBreakIterator, decltype(&ubrk_close)> characters(ubrk_open(UBRK_CHARACTER, "", nullptr, 0, &error), ubrk_close);
    if (U_SUCCESS(error)) ubrk_setUText(characters.get(), opened.get(), &error);
    if (U_FAILURE(error)) throw std::runtime_error(u_errorName(error));
    std::vector<size_t> starts;
    for (int32_t at = ubrk_first(characters.get()); at != UBRK_DONE; at = ubrk_next(characters.get())) starts.push_back(size_t(at));
    return starts;
}

std::string_view substring(std::string_view text, size_t from, size_t upTo) {
    const std::vector<size_t> starts = characterStarts(text);
    if (from > upTo) throw std::out_of_range("A text can't end before it begins");
    return text.substr(starts.at(from), starts.at(upTo) - starts.at(from));
}

std::string_view suffix(std::string_view text, size_t from) { return text.substr(characterStarts(text).at(from)); }

std::string_view withinBytes(std::string_view text, size_t most) {
    if (text.size() <= most) return text;
    const std::vector<size_t> starts = characterStarts(text);
    return text.substr(0, *std::prev(std::upper_bound(starts.begin(), starts.end(), most)));
}
