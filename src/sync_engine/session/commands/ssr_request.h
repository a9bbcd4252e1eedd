// Templates that build a command class from its code and the struct of its body's fields.
#pragma once

#include "sync_engine/session/commands/fields.h"
#include "sync_engine/session/commands/ssr_command.h"

namespace halvesta {

// A command that this client sends. Response is void if there is no answer.
template <std::uint8_t Code, class Body, class Response, std::uint8_t Flags = ssr_command::encrypted>
class ssr_request : public ssr_command, public Body {
public:
    ssr_request() : ssr_command(Code, Flags) {}

    // Clears the body. The command keeps its sequence number, which the service allows to be repeated.
    void reset() { static_cast<Body&>(*this) = Body(); }

    std::unique_ptr<cmd> create_response() const override {
        if constexpr (std::is_void_v<Response>)
            return nullptr;
        else
            return std::make_unique<Response>();
    }

protected:
    std::size_t body_length() const override { return field_length<Body>(*this); }
    void encode_body(byte_stream& out) const override { write_field<Body>(out, *this); }
};

// A command that the service sends. Body::read decodes its body.
template <std::uint8_t Code, class Body, std::uint8_t Flags = ssr_command::encrypted>
class ssr_response : public ssr_command, public Body {
public:
    static constexpr std::uint8_t command_code = Code;

    ssr_response() : ssr_command(Code, Flags) {}

protected:
    void decode_body(byte_stream& in) override { Body::read(in); }
};

} // namespace halvesta
