/*
 * Gives lists of accepted and refused strings to IsValidEmail and IsValidPassword; the strings
 * themselves spell out the rules.
 */
#include "client/text/account_names.h"

#include <gtest/gtest.h>

namespace client {
namespace {

TEST(account_names, are_e_mail_addresses_of_plain_characters) {
    // 51 letters and the 4 characters of "@b.c" make 55, which is still accepted. The last bad
    // address puts one more "a" in front, which makes 56 and is refused.
    const std::string longest = std::string(51, 'a') + "@b.c";
    for (const std::string& good : {std::string("a@b.c"), std::string("9-_.x@mail.example.co.uk"), longest})
        EXPECT_TRUE(IsValidEmail(good)) << good;
    for (const std::string& bad :
         {std::string(), std::string("@b.cd"), std::string("a@b."), std::string("a@bcd"),
          std::string("a@b@c.d"), std::string("a@b.c.d.e.f"), std::string("ab.@c.d"), std::string("ab@.c.d"),
          std::string("ab@c.d."), std::string("_a@b.c"), std::string("a b@c.d"), std::string("ä@b.c"),
          std::string("../a@b.c"), "a" + longest})
        EXPECT_FALSE(IsValidEmail(bad)) << bad;
}

TEST(account_names, passwords_have_no_special_characters) {
    for (const char* good : {"secret", "two words", "a-b_c.d%", "密码"})
        EXPECT_TRUE(IsValidPassword(good)) << good;
    for (const char* bad : {"", "   "}) EXPECT_FALSE(IsValidPassword(bad));
    // Each character comes after plain letters, so a refusal is due to it and not to an empty or
    // blank password.
    for (const char special : std::string_view("`~!@#$^&*()=+[]{}\"|;'?/<>:,\\"))
        EXPECT_FALSE(IsValidPassword(std::string("ab") + special)) << special;
}

} // namespace
} // namespace client
