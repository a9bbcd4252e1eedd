// Wide strings that are allocated on one side of an interface and freed on the other.
#pragma once

#include <string_view>
#include <utility>

namespace platform {

// Points to the first character of a UTF-16 string, which is preceded by its length in bytes and followed by
// a NUL that the length does not include. Null is the empty string.
using bstr = char16_t*;

bstr make_bstr(std::u16string_view text); // returns null if memory has run out
void free_bstr(bstr text);
std::u16string_view view(const char16_t* text); // takes a bstr, which may contain NULs

// Owns a bstr and frees it on destruction.
class unique_bstr {
public:
    unique_bstr() = default;
    explicit unique_bstr(std::u16string_view text) : text_(make_bstr(text)) {}
    unique_bstr(unique_bstr&& other) noexcept : text_(other.release()) {}
    unique_bstr& operator=(unique_bstr&& other) noexcept {
        std::swap(text_, other.text_);
        return *this;
    }
    ~unique_bstr() { free_bstr(text_); }

    bstr get() const { return text_; }
    explicit operator bool() const { return text_ != nullptr; }
    bstr release() { return std::exchange(text_, nullptr); }

    // Frees the current string and returns the address of the pointer, for use as an out argument.
    bstr* out() {
        free_bstr(release());
        return &text_;
    }

private:
    bstr text_ = nullptr;
};

} // namespace platform
