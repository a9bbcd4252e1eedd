#include "plugin_support/crypto/digest.h"

#include "platform/text/text.h"
#include "plugin_support/crypto/md5_blocks.h"
#include "plugin_support/text/hex.h"

#include <array>
#include <gtest/gtest.h>
#include <string>

namespace plugin_support {
namespace {

std::string hex(std::span<const std::uint8_t> bytes) {
    return platform::to_lower(bytes_to_hex(bytes.data(), bytes.size()));
}

std::string finish(sha1_context& context) {
    std::array<std::uint8_t, 20> digest;
    sha1_final(context, digest);
    return hex(digest);
}

std::string finish(md5_context& context) {
    std::array<std::uint8_t, 16> digest;
    md5_final(context, digest);
    return hex(digest);
}

TEST(digest, matches_the_vectors_of_its_standard) {
    const struct {
        std::string text, sha1, md5;
    } cases[] = {
        {"", "da39a3ee5e6b4b0d3255bfef95601890afd80709", "d41d8cd98f00b204e9800998ecf8427e"},
        {"abc", "a9993e364706816aba3e25717850c26c9cd0d89d", "900150983cd24fb0d6963f7d28e17f72"},
        {"abcdbcdecdefdefgefghfghighijhijkijkljklmklmnlmnomnopnopq",
         "84983e441c3bd26ebaae4aa1f95129e5e54670f1", "8215ef0796a20bcaaae116d3876c664a"},
        {std::string(1000000, 'a'), "34aa973cd4c4daa4f61eeb2bdbad27316534016f",
         "7707d6ae4e027c70eea2a935c2296f21"},
    };
    sha1_context sha1; // one context for all: it is fresh after each message
    md5_context md5;
    for (const auto& known : cases) {
        sha1_update(sha1, known.text.data(), known.text.size());
        EXPECT_EQ(finish(sha1), known.sha1);
        md5_update(md5, known.text.data(), known.text.size());
        EXPECT_EQ(finish(md5), known.md5);
    }
}

TEST(digest, is_a_value) {
    sha1_context context;
    sha1_update(context, "a", 1);
    sha1_context copy = context;
    sha1_update(context, "something else", 14);
    sha1_update(copy, "bc", 2);
    EXPECT_EQ(finish(copy), "a9993e364706816aba3e25717850c26c9cd0d89d");

    sha1_init(context);
    sha1_update(context, "abc", 3);
    copy = context;
    EXPECT_EQ(finish(copy), "a9993e364706816aba3e25717850c26c9cd0d89d");
}

TEST(digest, of_eight_blocks_equals_that_of_each) {
    for (const std::size_t size : {0, 64, 4096}) {
        std::string blocks(8 * size, '\0');
        for (std::size_t i = 0; i < blocks.size(); ++i) blocks[i] = static_cast<char>(i * i / 7);
        const auto digests = md5_of_eight_blocks(blocks.data(), size);
        for (std::size_t i = 0; i < digests.size(); ++i) {
            md5_context md5;
            md5.update(blocks.data() + i * size, size);
            EXPECT_EQ(hex(digests[i]), finish(md5)) << "block " << i << " of " << size << " bytes";
        }
    }
}

} // namespace
} // namespace plugin_support
