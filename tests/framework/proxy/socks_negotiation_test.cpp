/*
 * Drives the SOCKS5 client logic without a socket. The played helper collects what the negotiation
 * wants to send, feeds it scripted replies byte by byte and stops once it has ended. The tests
 * then compare the bytes sent, the bytes left unread, the bound address, and the error with its
 * text. Single bytes make each reply arrive in pieces, so a parser that relies on whole messages
 * would fail here.
 */
#include "framework/proxy/socks_negotiation.h"

#include <gtest/gtest.h>

namespace framework {
namespace {

using namespace std::string_literals;

// The same target with two commands, because the bound address in the reply matters for bind but
// not for connect.
const socks_request to_address{socks_command::connect, {"10.1.2.3", 80}};
const socks_request to_listen{socks_command::bind, {"10.1.2.3", 80}};
const std::string granted = "\5\0\0\1\1\2\3\4\x04\x38"s;
const std::string granted_ipv6 = "\5\0\0\4"s + std::string(16, 'a') + "\x04\x38";

// A negotiation that is fed all that it wants of the replies, a byte at a time.
struct played {
    // Without a request the negotiation ends after the login. Running out of replies before the
    // end counts as a failure.
    played(std::optional<socks_request> request, std::string_view replies, std::string user = {},
           std::string password = {})
        : negotiation({.host = "proxy", .user = user, .password = password}, request), unread(replies) {
        // The client speaks first, so its output is taken before the first byte is fed and again
        // after each one. The loop stops at the end of the negotiation, which leaves in unread
        // whatever lies behind the last reply.
        for (sent = negotiation.take_output(); !negotiation.has_ended() && !unread.empty();
             sent += negotiation.take_output()) {
            negotiation.feed(unread.substr(0, 1));
            unread.erase(0, 1);
        }
        EXPECT_TRUE(negotiation.has_ended());
    }

    socks_negotiation negotiation;
    std::string sent;
    std::string unread;
};

TEST(socks_negotiation, sends_dotted_targets_as_addresses_and_all_others_as_names) {
    const std::string longest(255, 'n');
    // Names carry a length byte: octal 013 is 11 for "example.org", and 0xFF is the longest
    // possible, 255. Lengths before a digit are written with three octal digits, since an octal
    // escape ends there and "10.1.2" stays text.
    const std::pair<std::string, std::string> cases[] = {
        {"10.1.2.3", "\1\x0A\1\2\3"},  {"example.org", "\3\013example.org"}, {"10.1.2", "\3\00610.1.2"},
        {"10.1.2.", "\3\00710.1.2."},  {"1..2.3", "\3\0061..2.3"},           {"::1", "\3\3::1"},
        {longest, "\3\xFF" + longest},
    };
    for (const auto& [host, address] : cases) {
        const played run({{socks_command::connect, {host, 443}}}, "\5\0"s + granted);
        // The greeting offers one method, 0, because no user is given. The request follows, and
        // port 443 travels as 0x01 0xBB.
        EXPECT_EQ(run.sent, "\5\1\0\5\1\0"s + address + "\x01\xBB") << host;
        EXPECT_EQ(run.negotiation.error(), 0);
    }
}

TEST(socks_negotiation, logs_in_only_when_the_proxy_asks) {
    // A user name adds method 2 to the offer. The login goes out only after the proxy picks 2, an
    // empty password as length 0; if it picks 0, the name and password stay unsent.
    EXPECT_EQ(played({}, "\5\2\1\0"s, "me", "pw").sent, "\5\2\0\2\1\2me\2pw"s);
    EXPECT_EQ(played({}, "\5\2\1\0"s, "me", "").sent, "\5\2\0\2\1\2me\0"s);
    EXPECT_EQ(played({}, "\5\0"s, "me", "pw").sent, "\5\2\0\2"s);
}

TEST(socks_negotiation, reads_the_bound_address_and_nothing_behind_it) {
    const std::string name(200, 'n');
    const std::pair<std::string, socks_address> cases[] = {
        {granted, {"1.2.3.4", 1080}},
        {"\5\0\0\1\0\0\0\0\x04\x38"s, {"proxy", 1080}},
        {"\5\0\0\3\xC8"s + name + "\xFF\xFE", {name, 65534}},
        {"\5\0\0\3\0\0\1"s, {"", 1}},
    };
    for (const auto& [reply, bound] : cases) {
        const played run(to_listen, "\5\0"s + reply + "data");
        EXPECT_EQ(run.negotiation.bound_address(), bound);
        EXPECT_EQ(run.unread, "data");
    }
}

TEST(socks_negotiation, ignores_an_ipv6_bound_address_where_nobody_needs_it) {
    // The 16 address bytes and the port must still be consumed, or they would pass for the start
    // of the data. A bind needs the address, so there the same reply is a refusal.
    const played connect(to_address, "\5\0"s + granted_ipv6 + "data");
    EXPECT_EQ(connect.negotiation.error(), 0);
    EXPECT_EQ(connect.unread, "data");
    EXPECT_EQ(played(to_listen, "\5\0"s + granted_ipv6).negotiation.error(), layer_proxy_refused);
}

TEST(socks_negotiation, says_why_the_proxy_is_of_no_use) {
    // The texts are compared exactly, spelling included. Each refusal is recognised early: "H" is
    // read as version 72, and five bytes of the reply to the request suffice, without the rest of
    // its address.
    const struct {
        std::string replies, failure, user = "me", password = "secret";
    } cases[] = {
        {"HT", "unsupported socks ver no: 72"},
        {"\5\xFF", "sock5: no acceptable method to login proxy server "},
        {"\5\x80", "sock5: unsupport authenticate method: 128"},
        {"\5\2", "no set user name,can't login socks5 proxy server", ""},
        {"\5\2", "sock5 not support user name of length exceed 255", std::string(256, 'u')},
        {"\5\2", "sock5 not support passord of length exceed 255", "me", std::string(256, 'p')},
        {"\5\2\5\0"s, "unsupported socks ver no: 5"},
        {"\5\2\1\1", "socks5 server user name and password authenticate not passed"},
        {"\5\0\4\0\0\1\0"s, "unsupported socks ver no: 4"},
        {"\5\0\5\1\0\1\0"s, "sock5 server: general socks server failure"},
        {"\5\0\5\x08\0\1\0"s, "sock5 server : address type not supported"},
        {"\5\0\5\x09\0\1\0"s, "sock5 : unknown resp code:9"},
        {"\5\0\5\0\7\1\0"s, "sock5 :resv reserve byte should be 0, but is:7"},
        {"\5\0\5\0\0\2\0"s, "sock5: unknow address type:2"},
    };
    for (const auto& [replies, failure, user, password] : cases) {
        const played run(to_address, replies, user, password);
        EXPECT_EQ(run.negotiation.failure(), failure);
        EXPECT_EQ(run.negotiation.error(), layer_proxy_refused) << failure;
    }
}

TEST(socks_negotiation, sends_no_request_for_a_name_that_is_too_long) {
    // 256 does not fit into the length byte. The negotiation finds this out after the greeting and
    // ends with an error other than the one for a refusing proxy.
    const played run({{socks_command::connect, {std::string(256, 'n'), 80}}}, "\5\0"s);
    EXPECT_EQ(run.negotiation.error(), layer_connection_ended);
    EXPECT_EQ(run.sent, "\5\1\0"s);
}

} // namespace
} // namespace framework
