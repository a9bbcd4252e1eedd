#include "plugin_support/wire/byte_stream.h"

#include <array>
#include <functional>
#include <gtest/gtest.h>

namespace plugin_support {
namespace {

using namespace std::literals;

TEST(byte_stream, reads_what_it_wrote) {
    std::array<std::uint8_t, 20> id{1, 2, 3}, id_read;
    std::string buffer(100, 'x');
    byte_stream out(buffer.data(), buffer.size());
    out.write_u8(0xFE);
    out.write_u16(network_order<std::uint16_t>(0x0102));
    out.write_u32(0x03040506);
    out.write_u64(hton64(0x0102030405060708));
    out.write_string("net");
    out.write_string_host_order("");
    out.write_cid(id);
    out.write_bytes("raw", 3);
    EXPECT_EQ(buffer.substr(0, out.bytes_written()),
              "\xFE\x01\x02\x06\x05\x04\x03\x01\x02\x03\x04\x05\x06\x07\x08\0\0\0\x03net\0\0\0\0\x14\0\0\0"
              "\x01\x02\x03\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0raw"s);
    EXPECT_EQ(out.bytes_left() + out.bytes_written(), buffer.size());

    byte_stream in(std::as_const(buffer).data(), buffer.size());
    EXPECT_EQ(in.read_u8(), 0xFE);
    EXPECT_EQ(network_order(in.read_u16()), 0x0102);
    EXPECT_EQ(in.read_u32(), 0x03040506u);
    EXPECT_EQ(network_order(in.read_u64()), 0x0102030405060708u);
    EXPECT_EQ(in.read_string(), "net");
    EXPECT_EQ(in.read_string_host_order(), "");
    in.read_cid(id_read);
    EXPECT_EQ(id_read, id);
    in.skip(1);
    char rest[2];
    in.read_bytes(rest, 2);
    EXPECT_EQ(std::string(rest, 2), "aw");
    EXPECT_EQ(in.bytes_read(), out.bytes_written() - 1);
    EXPECT_THROW(in.write_u8(0), p2p_cmd_exception_insufficient_write);
}

TEST(byte_stream, stops_at_the_end_of_its_buffer) {
    std::array<std::uint8_t, 20> id;
    const struct {
        std::string bytes;
        std::function<void(byte_stream&)> move;
        std::string text; // empty: nothing is thrown
        std::size_t left;
    } cases[] = {
        {"abc", [](auto& s) { s.write_u32(0); }, "buffer is insufficient to write!", 3},
        {"abcde", [](auto& s) { s.write_string("xy"); }, "buffer is insufficient to write!", 1},
        {"abc", [](auto& s) { s.read_u32(); }, "buffer is insufficient to read!", 3},
        {"\x05\0\0\0abcde"s, [](auto& s) { s.read_string(); },
         "string length [83886080] is greater than buffer size[5]! it's illegal!", 5},
        {"\x05\0\0\0abcde"s, [](auto& s) { s.read_string_host_order(); }, "", 0},
        {"\0\0\0\0abcde"s, [&](auto& s) { s.read_cid(id); }, "", 5},
        {"\x15\0\0\0"s + std::string(30, 'x'), [&](auto& s) { s.read_cid(id); },
         "cid length [21] is greater than buffer size[30]! it's illegal!", 30},
        {"abc", [&](auto& s) { s.read_bytes(&id, 4); }, "copy bytes count[4] is greater than buffer size[3].",
         3},
        {"abcd", [](auto& s) { s.skip(4); }, "", 0},
        {"abcd", [](auto& s) { s.skip(5); }, "len [5] is greater than buffer size[4]", 4},
    };
    for (const auto& c : cases) {
        std::string bytes = c.bytes, text;
        byte_stream stream(bytes.data(), bytes.size());
        try {
            c.move(stream);
        } catch (const std::exception& error) {
            text = error.what();
        }
        EXPECT_EQ(text, c.text);
        EXPECT_EQ(stream.bytes_left(), c.left) << c.text;
    }
}

} // namespace
} // namespace plugin_support
