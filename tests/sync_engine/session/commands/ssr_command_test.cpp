/*
 * Checks how a command becomes a packet and is read back, with a small command whose body is one
 * text. The framing fixture sets the client's identity and the session key, shared state that both
 * encoding and decoding read. Packets are compared byte by byte, sent through decode again,
 * damaged in single places or written into buffers that are too small. A last test feeds the gzip
 * reader more than its limit.
 */
#include "sync_engine/session/commands/ssr_request.h"

#include "plugin_support/text/hex.h"
#include "support/failure_of.h"
#include "sync_engine/session/commands/gzip.h"
#include "sync_engine/session/commands/packets.h"
#include "sync_engine/session/commands/upload_check.h"

#include <gtest/gtest.h>
#include <random>
#include <zlib.h>

namespace halvesta {
namespace {

using namespace std::literals;

// The codec asks fields() for what is to be written and calls read() for the way back, so both
// must name the same fields in the same order.
struct text_body {
    std::string text;

    auto fields() const { return std::tie(text); }
    void read(byte_stream& in) { read_field(in, text); }
};
struct empty_body {
    auto fields() const { return std::tuple(); }
};
// Question and answer share code 7, as decode refuses any other. The answer is declared as plain,
// so it accepts packets in clear as well as encrypted ones, and one type can read every kind of
// question.
template <std::uint8_t Flags>
using question = ssr_request<7, text_body, void, Flags>;
using answer = ssr_response<7, text_body, ssr_command::plain>;

// Makes a new command on each call, so two packets with the same text still differ in their
// sequence number, bytes 2 to 5.
template <std::uint8_t Flags>
std::string encode(const std::string& text) {
    question<Flags> asked;
    asked.text = text;
    return encode(asked);
}

class framing : public testing::Test {
protected:
    // Runs before each test, which undoes the keys and peer ids that a test has changed. The bytes
    // of the numbers all differ, so a swapped or shifted field shows in the packet.
    framing() {
        this_client = {"PEER-ID-16-CHARS", 0x01020304};
        set_user_id(0x1112131415161718);
        set_session_key("0123456789ABCDEF");
    }

    static std::string decode(const std::string& bytes) {
        answer received;
        received.decode(bytes.data(), bytes.size());
        return received.text;
    }
    static std::string refusal(const std::string& bytes) {
        return failure_of([&] { decode(bytes); });
    }
};

TEST_F(framing, puts_a_header_before_the_body) {
    const std::string bytes = encode<ssr_command::plain>("text");
    // Bytes 2 to 5 are skipped because the sequence number depends on the commands encoded before.
    EXPECT_EQ(bytes.substr(0, 2), "g\x07");
    // After the peer id comes one byte of flags and then the length of the body: 8, for four bytes
    // of text length and four of text.
    EXPECT_EQ(bytes.substr(6), "\x01\x02\x03\x04\x11\x12\x13\x14\x15\x16\x17\x18"
                               "PEER-ID-16-CHARS\0\0\0\0\x08\0\0\0\x04text"s);

    const ssr_request<7, empty_body, void, ssr_command::encrypted | ssr_command::compressed> empty;
    // An empty body stays empty. Both flags are set (3), but neither a cipher block nor a gzip
    // header is added.
    EXPECT_EQ(encode(empty).substr(34), "\x03\0\0\0\0"s);
}

TEST_F(framing, numbers_commands_and_keeps_the_number_when_one_is_sent_again) {
    question<ssr_command::plain> first, second;
    const std::string bytes = encode(first);
    EXPECT_NE(encode(second).substr(2, 4), bytes.substr(2, 4));
    // After a reset the command gives out the packet it made the first time, so the new text does
    // not appear and the number stays.
    first.text = "gone after the reset";
    first.reset();
    EXPECT_EQ(encode(first), bytes);

    // Deriving from cmd gives access to its counter, so the wrap can be tested without two billion
    // commands.
    struct counter : cmd {
        static void set(std::uint32_t last) { last_sequence = last; }
    };
    counter::set(0x7FFFFFFE);
    // Numbers stay within 31 bits: 0x7FFFFFFF is followed by 0.
    EXPECT_EQ(cmd::next_sequence(), 0x7FFFFFFFu);
    EXPECT_EQ(cmd::next_sequence(), 0u);
    EXPECT_EQ(cmd::next_sequence(), 1u);
}

// openssl enc -aes-128-ecb -nopad, over the text's length, the text and blanks up to a whole block
TEST_F(framing, encrypts_as_the_service_does) {
    const std::string bytes = encode<ssr_command::encrypted>("thirteen char");
    // The text and its length take 4 + 13 = 17 bytes, which blanks fill up to 32. With four bytes
    // for the unpadded length and four for the checksum, the body has 40 bytes, or 0x28.
    EXPECT_EQ(plugin_support::bytes_to_hex(bytes.data() + 34, 5), "0200000028");
    EXPECT_EQ(plugin_support::bytes_to_hex(bytes.data() + 39, bytes.size() - 39),
              "00000011416CE6F3589ACDAF0E5FEC5DA8679080DA0C85DE431A42D9571A4C25B9DE791065DA2C9C");
    // Here 4 + 12 is exactly one block, and no block of padding is added.
    EXPECT_EQ(encode<ssr_command::encrypted>("twelve chars").size(), 39u + 8 + 16); // no padding
}

TEST_F(framing, compresses_into_one_gzip_member) {
    const std::string text(1000, 'a'), plain = "\0\0\x03\xE8"s + text;
    const std::string body = encode<ssr_command::compressed>(text).substr(39);
    // The time in the gzip header is zero, so the same text always gives the same bytes.
    EXPECT_EQ(body.substr(0, 10), "\x1F\x8B\x08\0\0\0\0\0\x02\xFF"s);
    const auto crc =
        static_cast<std::uint32_t>(crc32_z(0, reinterpret_cast<const Bytef*>(plain.data()), 1004));
    // The member ends with the CRC and the length of the uncompressed data, both with the lowest
    // byte first: EC 03 is 0x3EC, or 1004.
    EXPECT_EQ(body.substr(body.size() - 8),
              std::string(reinterpret_cast<const char*>(&crc), 4) + "\xEC\x03\0\0"s);
}

TEST_F(framing, round_trips_bodies_of_all_sizes) {
    constexpr std::uint8_t both = ssr_command::compressed | ssr_command::encrypted;
    std::mt19937 random(1);
    // Goes one by one to 70, past four cipher blocks, and then grows by 7/3 to 163, 380 and so on.
    for (std::size_t size = 0; size < 3'000'000; size = size < 70 ? size + 1 : size * 7 / 3) {
        std::string noise(size, '\0');
        for (char& c : noise) c = static_cast<char>(random());
        // Noise does not get smaller when compressed, while blanks shrink to very little, so
        // buffers are tried at both extremes.
        for (const std::string& text : {noise, std::string(size, ' ')}) {
            // Comparing inside EXPECT_TRUE keeps a failure from printing megabytes of noise.
            EXPECT_TRUE(decode(encode<ssr_command::plain>(text)) == text) << size;
            EXPECT_TRUE(decode(encode<ssr_command::encrypted>(text)) == text) << size;
            EXPECT_TRUE(decode(encode<ssr_command::compressed>(text)) == text) << size;
            EXPECT_TRUE(decode(encode<both>(text)) == text) << size;
        }
    }
}

TEST_F(framing, refuses_what_does_not_fit_its_format) {
    const std::string plain = encode<ssr_command::plain>("text");
    const std::string sealed = encode<ssr_command::encrypted>("text");
    const std::string packed = encode<ssr_command::compressed>("text");
    const auto changed = [](std::string bytes, std::size_t at, char to) {
        bytes[at] = to;
        return bytes;
    };
    EXPECT_EQ(decode(changed(plain, 0, 'h')), "text"); // any magic will do
    EXPECT_EQ(refusal(plain.substr(0, 38)), "decode buff size error!");
    EXPECT_EQ(refusal(changed(plain, 1, 8)), "cmd name is not match!");
    EXPECT_EQ(refusal(plain + "x"), "len not enough!");
    // Byte 42 is the lowest of the text's length. It now claims 9 bytes where 4 are left.
    EXPECT_EQ(refusal(changed(plain, 42, 9)),
              "string length [9] is greater than buffer size[4]! it's illegal!");
    EXPECT_EQ(refusal(changed(sealed, 50, 'x')), "crc check err!");
    // The unpadded length becomes 17, more than the single block of 16 bytes can hold.
    EXPECT_EQ(refusal(changed(sealed, 42, 17)), "unencrypt_len err!");
    // Drops the last byte and sets the header's length to 23, so that the two agree again. Only
    // then does the check for whole cipher blocks see the missing byte.
    EXPECT_EQ(refusal(changed(sealed.substr(0, 62), 38, 23)), "decrypt err!");
    // Byte 49 is the first after the ten bytes of the gzip header. FF there announces a block type
    // that deflate does not have.
    EXPECT_EQ(refusal(changed(packed, 49, '\xFF')), "uncompress err!");

    // This key also has 16 characters, so decryption runs and only the checksum reveals that the
    // key is another one.
    set_session_key("another password");
    EXPECT_EQ(refusal(sealed), "crc check err!"); // how callers recognise a wrong password
    set_session_key("");
    EXPECT_EQ(refusal(sealed), "decrypt key.size() err!");
    EXPECT_THROW(encode<ssr_command::encrypted>("text"), std::exception);
    this_client.peer_id = "short";
    EXPECT_THROW(encode<ssr_command::plain>("text"), std::exception);
}

TEST_F(framing, writes_nothing_past_its_buffer) {
    question<ssr_command::encrypted> asked;
    asked.text = "a text that takes its place";
    const std::size_t needed = encode(asked).size();
    std::string buffer(needed, '\0');
    EXPECT_EQ(asked.encode(buffer.data(), needed), needed);
    // Tries each smaller size, so the end of the buffer falls once into every part of the packet,
    // from the header to the last cipher block.
    for (std::size_t room = 0; room < needed; ++room) {
        std::string short_buffer(room, '\0');
        EXPECT_THROW(asked.encode(short_buffer.data(), room), std::exception);
    }
}

TEST(ssr_command, has_the_name_of_its_class) {
    EXPECT_EQ(cmd_halvesta_login().name(), "cmd_halvesta_login");
    EXPECT_EQ(cmd_halvesta_upload_in_sec_resp().name(), "cmd_halvesta_upload_in_sec_resp");
    EXPECT_EQ(cmd_halvesta_svr_notify_update().name(), "cmd_halvesta_svr_notify_update");
    EXPECT_EQ(cmd_halvesta_svr_notify_update_resp().name(), "cmd_halvesta_svr_notify_update"); // its answer
}

// A few hundred kilobytes that claim to be more than the limit.
TEST(gzip, stops_at_the_maximum_body_size) {
    const std::string zeros(1 << 20, '\0');
    std::string member, inflated;
    z_stream stream{};
    // Adding 16 to the window bits makes zlib write a gzip header instead of its own.
    ASSERT_EQ(deflateInit2(&stream, 9, Z_DEFLATED, MAX_WBITS + 16, 9, Z_DEFAULT_STRATEGY), Z_OK);
    std::string piece(4096, '\0');
    // Compresses one mebibyte of zeros and returns the output. It has to fit into piece in a
    // single call, which it does at about a kilobyte.
    const auto deflate_zeros = [&] {
        stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(zeros.data()));
        stream.avail_in = static_cast<uInt>(zeros.size());
        stream.next_out = reinterpret_cast<Bytef*>(piece.data());
        stream.avail_out = static_cast<uInt>(piece.size());
        deflate(&stream, Z_FULL_FLUSH);
        return piece.substr(0, piece.size() - stream.avail_out);
    };
    // Only the first piece contains the gzip header, so only the second can be repeated.
    member = deflate_zeros();
    const std::string again = deflate_zeros(); // self-contained after a full flush
    deflateEnd(&stream);
    // The repeats alone reach the limit, and the first piece comes on top. The stream is never
    // finished, so the reader has to stop because of the size and not because it found an end.
    for (std::size_t size = 0; size < max_inflated_size; size += zeros.size()) member += again;
    EXPECT_EQ(deflateUncompress(member.data(), member.size(), inflated), Z_MEM_ERROR);
}

} // namespace
} // namespace halvesta
