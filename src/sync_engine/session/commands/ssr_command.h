// The framing of every command of the sync protocol.
//
//     0  magic, the letter g           18  peer id, 16 bytes
//     1  command code                  34  flags: 1 compressed, 2 encrypted
//     2  sequence number, 32 bits      35  length of the body, 32 bits
//     6  release id, 32 bits           39  body
//    10  user id, 64 bits
//
// Numbers are big-endian. A compressed body is one gzip member. An encrypted body is the plaintext's length
// and CRC-32, followed by the plaintext encrypted with AES-128 block by block.
#pragma once

#include "plugin_support/wire/byte_stream.h"
#include "plugin_support/wire/cmd.h"
#include "sync_engine/base/client_record.h"

namespace halvesta {

using plugin_support::byte_stream;
using plugin_support::cmd;

// Both set log-in state for all later commands: the user id is sent in each, and the key, the MD5 digest of
// the user's password, encrypts and decrypts their bodies. Other threads may decode while they change.
void set_user_id(std::uint64_t id);
void set_session_key(std::string_view key);

// The base class of sync commands. A derived class adds its code, its default flags and its body's fields.
class ssr_command : public cmd {
public:
    static constexpr std::size_t header_length = 39;
    enum flags : std::uint8_t { plain = 0, compressed = 1, encrypted = 2 };

    std::size_t encoded_length() const override { return header_length + body_length(); }
    std::size_t encode(void* buffer, std::size_t capacity) const override;
    // Decodes according to the received flags. Anybody can answer in clear, so a command that is encrypted by
    // default is accepted so only if it says that the service does not know the account.
    void decode(const void* buffer, std::size_t length) override;

    std::string name() const override; // of its class
    bool wrap_with_http() const override { return this_client.wrap_with_http; }

    // These return the command's own values, or the decoded ones.
    std::uint32_t sequence() const { return sequence_; }
    std::uint32_t release_id() const { return release_id_; }

protected:
    explicit ssr_command(std::uint8_t code, std::uint8_t flags = plain) : code_(code), flags_(flags) {}

    void set_sequence(std::uint32_t number) { sequence_ = number; }

    virtual std::size_t body_length() const { return 0; }
    virtual void encode_body(byte_stream&) const {}
    virtual void decode_body(byte_stream&) {}

private:
    std::uint8_t code_;
    std::uint8_t flags_;
    std::uint32_t sequence_ = next_sequence(); // unchanged when the command is resent
    std::uint32_t release_id_ = this_client.product_release_id;
};

} // namespace halvesta
