#include "plugin_support/crypto/aes.h"

#include "plugin_support/crypto/seal.h"

#include <array>
#include <gtest/gtest.h>
#include <numeric>

namespace plugin_support {
namespace {

using block = std::array<std::uint8_t, 16>;

TEST(CAES, matches_the_examples_of_its_standard) {
    const block plain = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55, 0x66, 0x77,
                         0x88, 0x99, 0xAA, 0xBB, 0xCC, 0xDD, 0xEE, 0xFF};
    const struct {
        int key_size;
        block sealed;
    } cases[] = {
        {16,
         {0x69, 0xC4, 0xE0, 0xD8, 0x6A, 0x7B, 0x04, 0x30, 0xD8, 0xCD, 0xB7, 0x80, 0x70, 0xB4, 0xC5, 0x5A}},
        {24,
         {0xDD, 0xA9, 0x7C, 0xA4, 0x86, 0x4C, 0xDF, 0xE0, 0x6E, 0xAF, 0x70, 0xA0, 0xEC, 0x0D, 0x71, 0x91}},
        {32,
         {0x8E, 0xA2, 0xB7, 0xCA, 0x51, 0x67, 0x45, 0xBF, 0xEA, 0xFC, 0x49, 0x90, 0x4B, 0x49, 0x60, 0x89}},
    };
    std::array<std::uint8_t, 32> key;
    std::iota(key.begin(), key.end(), 0);
    for (const auto& [key_size, sealed] : cases) {
        CAES cipher(key_size, key.data());
        for (int twice = 0; twice < 2; ++twice) { // a block never depends on the one before
            block out = plain;
            cipher.encrypt_block(out.data(), out.data());
            EXPECT_EQ(out, sealed) << key_size;
            cipher.decrypt_block(out.data(), out.data());
            EXPECT_EQ(out, plain) << key_size;
        }
    }
}

constexpr std::string_view key = "0123456789ABCDEF";

TEST(seal, writes_what_openssl_writes) {
    // printf '%-32s' '00000009Nor vek! ' | openssl enc -aes-128-ecb -nopad -K
    // 30313233343536373839414243444546
    EXPECT_EQ(seal_string("Nor vek! ", key),
              "\x8e\x20\x8b\x2a\x9a\x6f\xd5\x81\xac\xb5\xc8\x0c\xc3\xc6\xc4\x7a"
              "\xc3\xa8\x53\xda\x08\x31\x47\x4b\x56\xf7\x46\x57\x82\x87\x21\x45");
}

TEST(seal, round_trips_texts) {
    for (const std::string text : {"a", "8 bytes.", "9 bytes..", "blanks at the end   ", "\xFF\x01"}) {
        const std::string sealed = seal_string(text, key);
        EXPECT_EQ(sealed.size(), (text.size() + 8 + 15) / 16 * 16) << text;
        EXPECT_EQ(open_string(sealed, key), text);
        EXPECT_EQ(open_string(seal_string(text, "short"), "short"), text);
    }
    EXPECT_EQ(seal_string("", key), "");
}

TEST(seal, opens_nothing_that_was_not_sealed) {
    const std::string sealed = seal_string("some text", key);
    EXPECT_EQ(open_string("", key), "");
    EXPECT_EQ(open_string(sealed.substr(1), key), "");
    EXPECT_EQ(open_string(sealed.substr(0, 16), key), ""); // announces more than it holds
}

} // namespace
} // namespace plugin_support
