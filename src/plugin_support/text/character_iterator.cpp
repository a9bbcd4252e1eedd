#include "plugin_support/text/character_iterator.h"

#include "platform/error.h"
#include "platform/text/text.h"

#include <algorithm>
#include <bit>
#include <span>
#include <stdexcept>
#include <string>

namespace plugin_support {
namespace {

constexpr std::uint32_t ansi_code_page = 0;

// Returns the character's length in bytes according to its lead byte.
std::size_t announced_length(char first) {
    return static_cast<std::size_t>(std::max(std::countl_one(static_cast<std::uint8_t>(first)), 1));
}

// Returns the length of the text's first character, or 0 if it is incomplete.
std::size_t complete_length(std::string_view text) {
    const std::size_t length = announced_length(text.front());
    if (length > text.size()) return 0;
    const auto continues = [](char c) { return (c & 0xC0) == 0x80; };
    return std::all_of(text.begin() + 1, text.begin() + length, continues) ? length : 0;
}

// Returns the number of characters before the first NUL, or -1 if one is incomplete.
int count_characters(std::string_view text) {
    int count = 0;
    while (!text.empty() && text.front() != '\0') {
        const std::size_t length = complete_length(text);
        if (length == 0) return -1;
        text.remove_prefix(length);
        ++count;
    }
    return count;
}

int checked(std::size_t converted, const char* call) {
    if (converted == 0)
        throw std::runtime_error(std::string(call) +
                                 " call error, code:" + std::to_string(platform::last_error()));
    return static_cast<int>(converted);
}

int widen(std::uint32_t code_page, std::string_view text, std::span<char16_t> out) {
    return checked(platform::from_code_page(code_page, text, out), "MultiByteToWideChar");
}

int narrow(std::uint32_t code_page, std::u16string_view text, std::span<char> out) {
    return checked(platform::to_code_page(code_page, text, out), "WideCharToMultiByte");
}

} // namespace

bool utf_8_decoder::is_valid() const {
    return count_characters(text_) >= 0;
}

int utf_8_decoder::reset() {
    total_ = count();
    consumed_ = 0;
    position_ = 0;
    return total_;
}

int utf_8_decoder::next() {
    const std::string_view rest = text_.substr(position_);
    if (rest.empty()) return 0;
    if (announced_length(rest.front()) > rest.size()) return static_cast<int>(rest.size());
    const std::size_t length = complete_length(rest);
    if (length == 0 || rest.front() == '\0') return 1;
    position_ += length;
    ++consumed_;
    return static_cast<int>(length);
}

bool utf_8_decoder::at_end() const {
    return position_ >= text_.size() || consumed_ >= total_;
}

int utf_8_decoder::count() const {
    const int characters = count_characters(text_);
    if (characters < 0) throw std::runtime_error("not utf-8");
    return characters;
}

int utf_8_decoder::to_ansi(char* buffer, int size) const {
    if (size == 0) throw std::logic_error("destination buffer error");
    if (!is_valid()) return 0;
    std::array<char16_t, 1024> wide;
    const int units = widen(platform::utf8_code_page, text_, wide);
    return narrow(ansi_code_page, {wide.data(), static_cast<std::size_t>(units)},
                  {buffer, static_cast<std::size_t>(size)});
}

common_char_iterator::common_char_iterator(std::uint32_t code_page, const char* data, int length)
    : code_page_(code_page), length_(length) {
    widen(code_page, {data, static_cast<std::size_t>(length)}, wide_);
}

int common_char_iterator::reset() {
    total_ = count();
    index_ = 0;
    position_ = 0;
    return total_;
}

int common_char_iterator::next() {
    std::array<char, 10> bytes;
    const int length = narrow(code_page_, {&wide_[static_cast<std::size_t>(index_)], 1}, bytes);
    const int taken = std::min(length, length_ - position_);
    position_ += taken;
    ++index_;
    return taken;
}

int common_char_iterator::count() const {
    return static_cast<int>(std::find(wide_.begin(), wide_.end(), u'\0') - wide_.begin());
}

int common_char_iterator::to_ansi(char* buffer, int size) const {
    return narrow(ansi_code_page, {wide_.data(), static_cast<std::size_t>(total_)},
                  {buffer, static_cast<std::size_t>(size)});
}

} // namespace plugin_support
