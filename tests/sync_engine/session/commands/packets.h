// Commands as they are on the wire.
#pragma once

#include "sync_engine/session/commands/ssr_command.h"

namespace halvesta {

inline std::string encode(const cmd& command) {
    std::string bytes(2 * command.encoded_length() + 42, 'x');
    bytes.resize(command.encode(bytes.data(), bytes.size()));
    return bytes;
}

// Returns a command of the service with this body. Most are only accepted encrypted, with the session key.
inline std::string encode_answer(std::uint8_t code, const std::string& body,
                                 std::uint8_t flags = ssr_command::encrypted) {
    struct answer : ssr_command {
        answer(std::uint8_t code, std::uint8_t flags, const std::string& body)
            : ssr_command(code, flags), body_(body) {}
        std::size_t body_length() const override { return body_.size(); }
        void encode_body(byte_stream& out) const override { out.write_bytes(body_.data(), body_.size()); }

        const std::string& body_;
    };
    return encode(answer(code, flags, body));
}

} // namespace halvesta
