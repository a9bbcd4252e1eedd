// Fuzzes a SOCKS5 negotiation with the proxy's replies. The first byte chooses the kind of negotiation, the
// second how many bytes arrive at a time.
#include "framework/proxy/socks_negotiation.h"
#include "fuzz/fuzzer.h"
#include "plugin_support/base/assertion.h"

using namespace framework;
using namespace std::string_literals;

namespace {

socks_negotiation make_negotiation(std::uint8_t kind) {
    const plugin_support::proxy_info proxy{.host = "proxy", .user = kind & 8 ? "" : "me", .password = "pw"};
    switch (kind % 5) {
    case 0: return {proxy, std::nullopt};
    case 4: return socks_negotiation(proxy);
    default: return {proxy, {{static_cast<socks_command>(kind % 5), {"host", 80}}}};
    }
}

} // namespace

std::vector<std::string> fuzz_seeds() {
    std::vector<std::string> seeds;
    for (const std::string& start : {"\0\1\5\2\1\0"s, "\1\7\5\0"s, "\2\xFF\5\2\1\0"s, "\3\0\5\0"s, "\4\2"s})
        for (const std::string& address : {"\1\1\2\3\4"s, "\3\4name"s, "\4" + std::string(16, '6')})
            seeds.push_back(start + "\5\0\0"s + address + "\4\4");
    return seeds;
}

void fuzz_one(std::string_view input) {
    if (input.size() < 2) return;
    socks_negotiation negotiation = make_negotiation(input[0]);
    const std::size_t piece = 1 + static_cast<std::uint8_t>(input[1]);
    for (input.remove_prefix(2); !input.empty() && !negotiation.has_ended();) {
        negotiation.take_output();
        vorhelm_assert(negotiation.bytes_wanted() > 0 && negotiation.bytes_wanted() <= socks_max_text + 2);
        const std::string_view bytes = input.substr(0, std::min(piece, negotiation.bytes_wanted()));
        negotiation.feed(bytes);
        input.remove_prefix(bytes.size());
    }
    vorhelm_assert((negotiation.error() == 0) == negotiation.failure().empty());
}
