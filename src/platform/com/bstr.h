// Texts that are made on one side of an interface and freed on the other.
#pragma once

#include <string_view>
#include <utility>

namespace platform {

// Points to the first character of a UTF-16 text. Its length in bytes stands before it and a zero, which does
// not count, behind it. Null is an empty text.
using bstr = char16_t*;

bstr make_bstr(std::u16string_view text); // null when memory has run out
void free_bstr(bstr text);
std::u16string_view view(const char16_t* text); // of a bstr; the text may have zeros inside

// Frees its text at the end of its life.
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

    // Where a method may store a new text; what was held before is freed.
    bstr* out() {
        free_bstr(release());
        return &text_;
    }

private:
    bstr text_ = nullptr;
};

} // namespace platform
