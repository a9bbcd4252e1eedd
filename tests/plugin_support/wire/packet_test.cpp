#include "plugin_support/wire/packet.h"

#include "plugin_support/host_access/setting.h"
#include "plugin_support/text/hex.h"
#include "plugin_support/wire/byte_stream.h"
#include "support/fixed_settings.h"

#include <gtest/gtest.h>
#include <random>

namespace plugin_support {
namespace {

class a_packet : public testing::Test {
protected:
    ~a_packet() override { destroy_setting(); }

    static void set_constant(const std::string& value) {
        destroy_setting();
        create_setting(make_settings({{"system/cipher_constant", value}}).get());
    }
};

// Rests of 7, 16 and 32 bytes: the last two get a whole block of padding.
TEST_F(a_packet, is_encrypted_under_a_key_from_its_head_and_the_constant) {
    for (const std::size_t length : {7, 16, 32}) {
        set_constant("305419896");
        const packet sent{.sequence = 7, .rest = std::string(length, 'x')};
        packet carried = sent;
        carried.encrypt();
        EXPECT_EQ(carried.rest.size(), (length / 16 + 1) * 16);
        const std::string bytes = carried.join();
        EXPECT_EQ(bytes.substr(0, 12),
                  std::string("\0\0\0e\0\0\0\7\0\0\0", 11) + static_cast<char>(carried.rest.size()));

        packet received = packet::split(bytes);
        EXPECT_TRUE(received.decrypt());
        EXPECT_EQ(received.rest, sent.rest);
        received = packet::split(bytes);
        ++received.sequence;
        received.decrypt();
        EXPECT_NE(received.rest, sent.rest);
        received = packet::split(bytes);
        set_constant("1");
        received.decrypt();
        EXPECT_NE(received.rest, sent.rest);
    }
}

// From an independent program: AES-128-ECB of 7 bytes under MD5(101 + 1 + 0, little-endian).
TEST_F(a_packet, has_the_form_that_servers_expect) {
    packet carried{.sequence = 1, .rest = std::string("\1\0\0\0\0\0\0", 7)};
    carried.encrypt();
    const std::string bytes = carried.join();
    EXPECT_EQ(bytes_to_hex(bytes.data(), bytes.size()),
              "000000650000000100000010ABE11DE845329D47727CE7E16F5254AB");
}

TEST_F(a_packet, that_is_not_encrypted_stays_as_it_is) {
    EXPECT_THROW(packet::split("eleven byte"), p2p_cmd_exception);
    packet received{.rest = std::string(17, 'x')};
    EXPECT_FALSE(received.decrypt());
    EXPECT_EQ(received.rest, std::string(17, 'x'));
    received.rest.clear();
    EXPECT_FALSE(received.decrypt());
}

TEST(compressed_fields, have_any_length) {
    std::minstd_rand random;
    for (std::size_t length = 0; length < 200'000; length += 1 + length / 3) {
        std::string noise(length, '\0');
        std::ranges::generate(noise, [&] { return static_cast<char>(random()); });
        const std::string compressed = compress_fields(noise);
        EXPECT_LE(compressed.size(), length + length / 100 + 20);
        EXPECT_EQ(uncompress_fields(compressed), noise);
    }
}

TEST(compressed_fields, grow_at_most_sixteenfold) {
    const std::string fields = "statistics " + std::string(200, 's');
    EXPECT_EQ(uncompress_fields(compress_fields(fields)), fields);
    EXPECT_EQ(uncompress_fields(compress_fields("")), "");
    EXPECT_THROW(uncompress_fields(compress_fields(std::string(100'000, 's'))), p2p_cmd_exception);
    EXPECT_THROW(uncompress_fields("no zlib stream"), p2p_cmd_exception);
}

} // namespace
} // namespace plugin_support
