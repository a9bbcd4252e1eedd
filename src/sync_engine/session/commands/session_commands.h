// The commands that open, keep alive and close a session. Their structs list the body's fields in wire order.
//
// An answer begins with a result, 0 for success. The other fields are present only on success.
#pragma once

#include "sync_engine/session/commands/ssr_request.h"

#include <random>

namespace halvesta {

inline constexpr std::uint16_t no_result = 0xFFFF; // until an answer is decoded

struct getstring_answer {
    std::uint16_t result = no_result;
    std::string token;
    std::uint64_t user_id = 0;

    void read(byte_stream& in); // also sets the user id of all later commands
};
struct login_answer {
    std::uint16_t result = no_result;
    std::string session_id;
    std::uint64_t total_space = 0; // in bytes
    std::uint64_t used_space = 0;
    std::string download_url;

    void read(byte_stream& in);
};
struct authcode_answer {
    std::uint16_t result = no_result;
    std::string code;

    void read(byte_stream& in);
};
struct ping_answer {
    std::uint16_t result = no_result;
    std::string server_address; // the server to log in to again; "0.0.0.0" for none
    std::int32_t root_version = 0;
    std::uint64_t total_space = 0;
    std::uint64_t used_space = 0;
    std::uint32_t display = 1;

    void read(byte_stream& in);
};
// Sent over UDP; has no result field.
struct keep_alive_answer {
    std::uint8_t change = 0;    // the other fields are present only if this is not 0
    std::string server_address; // the server to use from now on
    std::vector<std::uint16_t> ports;

    void read(byte_stream& in);
};
struct update_notice {
    std::uint32_t number = 0;

    void read(byte_stream& in) { read_field(in, number); }
};

using cmd_halvesta_getstring_resp = ssr_response<101, getstring_answer>;
using cmd_halvesta_login_resp = ssr_response<102, login_answer>;
using cmd_halvesta_authcode_resp = ssr_response<104, authcode_answer>;
using cmd_halvesta_ping_resp = ssr_response<105, ping_answer>;
using cmd_halvesta_keep_alive_resp = ssr_response<110, keep_alive_answer, ssr_command::plain>;
using cmd_halvesta_svr_notify_update = ssr_response<112, update_notice, ssr_command::plain>;

struct getstring_request {
    std::string user_name;
    std::string session_key; // not sent: the digest of the user's password

    auto fields() const { return std::tie(user_name); }
};
struct login_token_request {
    std::string token; // from the first step

    auto fields() const { return std::tie(token); }
};
struct session_request {
    std::string session_id;

    auto fields() const { return std::tie(session_id); }
};
struct ping_request {
    std::string session_id;
    std::int32_t root_version = 0; // of the last list of changes applied

    auto fields() const { return std::tie(session_id, root_version); }
};
struct update_notice_answer {
    std::uint32_t number = 0; // of the notice
    std::string session_id;

    auto fields() const { return std::tie(number, session_id); }
};

// The first step of a log-in. Its answer is the first body that is decrypted with the new key.
class cmd_halvesta_getstring
    : public ssr_request<1, getstring_request, cmd_halvesta_getstring_resp, ssr_command::plain> {
protected:
    void encode_body(byte_stream& out) const override {
        set_session_key(session_key);
        ssr_request::encode_body(out);
    }
};
using cmd_halvesta_login = ssr_request<2, login_token_request, cmd_halvesta_login_resp>;
using cmd_halvesta_authcode = ssr_request<4, session_request, cmd_halvesta_authcode_resp>;
using cmd_halvesta_ping = ssr_request<5, ping_request, cmd_halvesta_ping_resp>;

// These are sent over UDP, where anybody can send an answer. Only who has received a keep-alive can repeat
// its random sequence number.
class cmd_halvesta_keep_alive
    : public ssr_request<10, session_request, cmd_halvesta_keep_alive_resp, ssr_command::plain> {
public:
    cmd_halvesta_keep_alive() { set_sequence(std::random_device()()); }
};
using cmd_halvesta_logout_ping_svr = ssr_request<11, session_request, void, ssr_command::plain>;
using cmd_halvesta_svr_notify_update_resp = ssr_request<12, update_notice_answer, void, ssr_command::plain>;

} // namespace halvesta
