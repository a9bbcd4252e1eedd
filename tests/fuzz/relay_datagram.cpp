// Fuzzes the reader of datagrams from a SOCKS5 relay.
#include "framework/proxy/socks_messages.h"
#include "fuzz/fuzzer.h"
#include "plugin_support/base/assertion.h"

using namespace framework;

std::vector<std::string> fuzz_seeds() {
    return {encode_relay_datagram({{0x0100007F, 53}, "payload"}), encode_relay_datagram({})};
}

// What is accepted encodes to the same bytes, but for the two reserved ones.
void fuzz_one(std::string_view input) {
    if (const auto datagram = decode_relay_datagram(input))
        vorhelm_assert(encode_relay_datagram(*datagram).substr(2) == input.substr(2));
}
