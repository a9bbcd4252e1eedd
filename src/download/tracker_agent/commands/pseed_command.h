// The framing of commands to seed servers: the command code, 8 bits, and the parameters. Over TCP they stand
// behind a packet's usual head, and may be encrypted. In datagrams, which tell their length themselves, the
// head has only version and sequence number, and nothing is encrypted.
#pragma once

#include "plugin_support/wire/cmd.h"
#include "plugin_support/wire/packet.h"

namespace corvale {

using plugin_support::packet;

class pseed_command : public plugin_support::cmd {
public:
    enum class form { stream, datagram };

    // For a datagram too, this counts the longer head.
    std::size_t encoded_length() const override { return packet::head_length + 1 + params_length(); }
    std::size_t encode(void* buffer, std::size_t capacity) const override;
    void decode(const void* buffer, std::size_t length) override;
    bool wrap_with_http() const override;

    std::uint32_t sequence() const { return sequence_; }

protected:
    pseed_command(std::uint8_t code, form form, std::uint32_t version)
        : code_(code), form_(form), version_(version) {}

    virtual bool need_cipher() const = 0;
    virtual std::size_t params_length() const = 0;
    virtual std::string encode_params() const = 0;
    virtual void decode_params(std::string_view) = 0;

private:
    std::uint8_t code_;
    const form form_;
    std::uint32_t version_;
    std::uint32_t sequence_ = next_sequence(); // unchanged when the command is sent again
};

} // namespace corvale
