// How every command of the sync protocol is framed.
//
//     0  magic, the letter g           18  peer id, 16 bytes
//     1  command code                  34  flags: 1 compressed, 2 encrypted
//     2  sequence number, 32 bits      35  length of the body, 32 bits
//     6  release id, 32 bits           39  body
//    10  user id, 64 bits
//
// Numbers have their most significant byte first. A compressed body is one gzip member. An encrypted one
// begins with the length and the CRC-32 of what was encrypted, with AES-128 block by block.
#pragma once

#include "plugin_support/wire/byte_stream.h"
#include "sync_engine/base/cmd.h"

namespace halvesta {

using plugin_support::byte_stream;

// What a log-in leaves for all later commands: the id is told in each of them, and the key, the MD5 digest of
// the user's password, opens and seals their bodies. Any thread may decode while they change.
void set_user_id(std::uint64_t id);
void set_session_key(std::string_view key);

// A command class adds its code, its usual flags and the fields of its body.
class ssr_command : public cmd {
public:
    static constexpr std::size_t header_length = 39;
    enum flags : std::uint8_t { plain = 0, compressed = 1, encrypted = 2 };

    std::size_t encoded_length() const override { return header_length + body_length(); }
    std::size_t encode(void* buffer, std::size_t capacity) const override;
    void decode(const void* buffer, std::size_t length) override; // by the flags that arrive

    std::string name() const override; // of its class

    // Its own, or those that it was decoded with.
    std::uint32_t sequence() const { return sequence_; }
    std::uint32_t release_id() const { return release_id_; }

protected:
    explicit ssr_command(std::uint8_t code, std::uint8_t flags = plain) : code_(code), flags_(flags) {}

    virtual std::size_t body_length() const { return 0; }
    virtual void encode_body(byte_stream&) const {}
    virtual void decode_body(byte_stream&) {}

private:
    std::uint8_t code_;
    std::uint8_t flags_;
    std::uint32_t sequence_ = next_sequence(); // stays when the command is sent again
    std::uint32_t release_id_ = this_client.product_release_id;
};

} // namespace halvesta
