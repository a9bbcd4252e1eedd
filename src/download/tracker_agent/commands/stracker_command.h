// The framing of commands to trackers and to the configuration server. Behind the packet's head stand
//
//     0  command code, 8 bits
//     1  release id of the client, 32 bits
//     5  flags, 16 bits: 0x0100 if the parameters are compressed
//     7  parameters
//
// with little-endian numbers. All of that is encrypted.
#pragma once

#include "plugin_support/wire/cmd.h"
#include "plugin_support/wire/packet.h"

namespace corvale {

using plugin_support::cmd;
using plugin_support::packet;

class stracker_command : public cmd {
public:
    static constexpr std::size_t header_length = packet::head_length + 7;

    std::size_t encoded_length() const override { return header_length + params_length(); }
    std::size_t encode(void* buffer, std::size_t capacity) const override;
    // Takes a packet in clear text too, but not one that was encrypted with another constant.
    void decode(const void* buffer, std::size_t length) override;
    bool wrap_with_http() const override;

protected:
    explicit stracker_command(std::uint8_t code, std::uint32_t version = packet::protocol_version)
        : code_(code), version_(version) {}

    virtual std::size_t params_length() const { return 0; }
    virtual std::string encode_params() const { return {}; }
    virtual void decode_params(std::string_view) {}

private:
    std::uint8_t code_;
    std::uint32_t version_;
    std::uint32_t sequence_ = next_sequence(); // unchanged when the command is sent again
};

} // namespace corvale
