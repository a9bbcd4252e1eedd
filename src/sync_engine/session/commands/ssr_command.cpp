#include "sync_engine/session/commands/ssr_command.h"

#include "plugin_support/crypto/aes.h"
#include "sync_engine/session/commands/gzip.h"
#include "sync_engine/session/commands/server_results.h"

#include <algorithm>
#include <mutex>
#include <utility>
#include <zlib.h>

namespace halvesta {
namespace {

using plugin_support::CAES;
using plugin_support::network_order;

constexpr std::uint8_t magic = 'g';
constexpr std::size_t peer_id_length = 16;
constexpr std::size_t key_length = 16;
constexpr std::size_t cipher_block = 16;

struct {
    std::mutex lock;
    std::string key;
    std::uint64_t user_id = 0;
} session;

void require(bool condition, const char* otherwise) {
    if (!condition) throw plugin_support::p2p_cmd_exception_protocol_err(otherwise);
}

std::string session_key() {
    const std::lock_guard guard(session.lock);
    return session.key;
}

std::uint64_t user_id() {
    const std::lock_guard guard(session.lock);
    return session.user_id;
}

CAES session_cipher(const char* otherwise) {
    const std::string key = session_key();
    require(key.size() == key_length, otherwise);
    return CAES(key_length, key.data());
}

std::uint32_t checksum(std::string_view bytes) {
    return static_cast<std::uint32_t>(crc32_z(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()));
}

std::string compress(const std::string& body) {
    std::string member;
    require(deflateCompress(body.data(), body.size(), member) == 0, "compress error!");
    return member;
}

std::string uncompress(const std::string& member) {
    std::string body;
    require(deflateUncompress(member.data(), member.size(), body) == 0, "uncompress err!");
    return body;
}

std::string encrypt(const std::string& text) {
    CAES cipher = session_cipher("encrypt key.size() err!");
    const std::size_t blocks = (text.size() + cipher_block - 1) / cipher_block;
    std::string sealed(8 + blocks * cipher_block, ' ');
    byte_stream out(sealed.data(), sealed.size());
    out.write_u32(network_order(static_cast<std::uint32_t>(text.size())));
    out.write_u32(network_order(checksum(text)));
    out.write_bytes(text.data(), text.size());
    for (std::size_t i = 8; i < sealed.size(); i += cipher_block)
        cipher.encrypt_block(&sealed[i], &sealed[i]);
    return sealed;
}

std::string decrypt(const std::string& sealed) {
    CAES cipher = session_cipher("decrypt key.size() err!");
    byte_stream in(sealed.data(), sealed.size());
    const std::uint32_t length = network_order(in.read_u32());
    const std::uint32_t expected = network_order(in.read_u32());
    std::string text(in.cursor(), in.cursor() + in.bytes_left());
    require(text.size() % cipher_block == 0, "decrypt err!");
    require(length <= text.size(), "unencrypt_len err!");
    for (std::size_t i = 0; i < text.size(); i += cipher_block) cipher.decrypt_block(&text[i], &text[i]);
    text.resize(length);
    require(checksum(text) == expected, "crc check err!"); // callers treat this text as a wrong password
    return text;
}

// Returns true if the body says only that the service does not know the account, and so has no key for it.
bool is_unknown_account(std::string_view body) {
    return body.size() == 2 &&
           network_order(byte_stream(body.data(), body.size()).read_u16()) == result_wrong_credentials;
}

} // namespace

void set_user_id(std::uint64_t id) {
    const std::lock_guard guard(session.lock);
    session.user_id = id;
}

void set_session_key(std::string_view key) {
    const std::lock_guard guard(session.lock);
    session.key = key;
}

std::size_t ssr_command::encode(void* buffer, std::size_t capacity) const {
    require(capacity >= header_length, "encode len err!");
    require(this_client.peer_id.size() == peer_id_length, "peerid get error!");

    std::string body(body_length(), '\0');
    byte_stream fields(body.data(), body.size());
    encode_body(fields);
    if (!body.empty() && flags_ & compressed) body = compress(body);
    if (!body.empty() && flags_ & encrypted) body = encrypt(body);

    byte_stream out(buffer, capacity);
    out.write_u8(magic);
    out.write_u8(code_);
    out.write_u32(network_order(sequence_));
    out.write_u32(network_order(release_id_));
    out.write_u64(network_order(user_id()));
    out.write_bytes(this_client.peer_id.data(), peer_id_length);
    out.write_u8(flags_);
    out.write_string(body);
    return out.bytes_written();
}

void ssr_command::decode(const void* buffer, std::size_t length) {
    require(length >= header_length, "decode buff size error!");
    byte_stream in(buffer, length);
    in.skip(1); // servers may use another magic
    require(in.read_u8() == code_, "cmd name is not match!");
    sequence_ = network_order(in.read_u32());
    release_id_ = network_order(in.read_u32());
    in.skip(8 + peer_id_length); // user id and peer id
    const std::uint8_t form = in.read_u8();
    require(network_order(in.read_u32()) == in.bytes_left(), "len not enough!");

    std::string body(in.cursor(), in.cursor() + in.bytes_left());
    if (form & encrypted)
        body = decrypt(body);
    else
        require(!(flags_ & encrypted) || is_unknown_account(body), "not encrypted!");
    if (form & compressed) body = uncompress(body);
    byte_stream fields(body.data(), body.size());
    decode_body(fields);
}

std::string ssr_command::name() const {
    static constexpr std::pair<int, std::string_view> questions[] = {
        {1, "getstring"},        {2, "login"},
        {4, "authcode"},         {5, "ping"},
        {6, "update"},           {7, "commit"},
        {9, "upload_in_sec"},    {10, "keep_alive"},
        {11, "logout_ping_svr"}, {12, "svr_notify_update"},
    };
    constexpr int answers = 100; // an answer's code is its request's plus this
    constexpr int notice = 112;  // a request from the service, answered by 12
    const auto* const found =
        std::ranges::find(questions, code_ % answers, &std::pair<int, std::string_view>::first);
    if (found == std::end(questions)) return {};
    return "cmd_halvesta_" + std::string(found->second) + (code_ > answers && code_ != notice ? "_resp" : "");
}

} // namespace halvesta
