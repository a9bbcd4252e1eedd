// Iterating over narrow strings by character, so that a multi-byte character is never split.
#pragma once

#include <array>
#include <cstdint>
#include <string_view>

namespace plugin_support {

// The iterator interface; call reset() first. An iterator does not own its text. A failed conversion throws
// std::runtime_error.
class character_iterator {
public:
    virtual ~character_iterator() = default;

    virtual bool is_valid() const = 0;
    virtual int reset() = 0; // returns the number of characters
    virtual int next() = 0;  // advances by one character and returns its length in bytes
    virtual bool at_end() const = 0;
    virtual int count() const = 0;
    // Writes the whole text in the ANSI code page and returns its length.
    virtual int to_ansi(char* buffer, int size) const = 0;
};

// Iterates over UTF-8 up to a NUL. It checks only the structure: a lead byte gives the number of bytes that
// follow.
class utf_8_decoder : public character_iterator {
public:
    utf_8_decoder(const char* data, int length) : text_(data, static_cast<std::size_t>(length)) {}

    bool is_valid() const override;
    int reset() override; // throws if the text is not valid
    int next() override;
    bool at_end() const override;
    int count() const override;
    int to_ansi(char* buffer, int size) const override;

private:
    std::string_view text_;
    std::size_t position_ = 0;
    int consumed_ = 0;
    int total_ = 0;
};

// Iterates over a text of up to 1024 characters in any code page. Characters are counted in UTF-16 units.
class common_char_iterator : public character_iterator {
public:
    common_char_iterator(std::uint32_t code_page, const char* data, int length);

    bool is_valid() const override { return true; }
    int reset() override;
    int next() override;
    bool at_end() const override { return index_ >= total_; }
    int count() const override;
    int to_ansi(char* buffer, int size) const override;

private:
    std::uint32_t code_page_;
    int length_;
    int position_ = 0;
    int total_ = 0;
    int index_ = 0;
    std::array<char16_t, 1024> wide_{};
};

} // namespace plugin_support
