/*
 * Checks the memory layout of BSTR strings, their empty and null forms, and how the owning wrapper
 * receives one through an out parameter.
 */
#include "platform/com/bstr.h"

#include <cstdint>
#include <cstring>
#include <gtest/gtest.h>

namespace {

using platform::unique_bstr;
using platform::view;

TEST(bstr, has_a_length_prefix_and_a_terminating_zero) {
    // The explicit length keeps the zero in the middle, at which a plain literal would end.
    constexpr std::u16string_view text(u"a\0\u4e2d", 3);
    const unique_bstr made(text);
    EXPECT_EQ(view(made.get()), text);
    EXPECT_EQ(made.get()[3], u'\0');
    std::uint32_t bytes;
    std::memcpy(&bytes, reinterpret_cast<const char*>(made.get()) - 4, 4);
    // The prefix counts bytes without the terminating zero: three units of two bytes.
    EXPECT_EQ(bytes, 6u);
}

TEST(bstr, may_be_empty_or_null) {
    const unique_bstr empty(u"");
    EXPECT_TRUE(empty);
    EXPECT_EQ(view(empty.get()), u"");
    EXPECT_EQ(view(nullptr), u"");
    platform::free_bstr(nullptr);
}

TEST(bstr, is_taken_over_from_a_method) {
    const auto answer = [](platform::bstr* out) { *out = platform::make_bstr(u"C:\\Norvek"); };
    unique_bstr folder(u"before");
    answer(folder.out());
    EXPECT_EQ(view(folder.get()), u"C:\\Norvek");
}

} // namespace
