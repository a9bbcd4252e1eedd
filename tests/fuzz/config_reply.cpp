// Fuzzes the decoder of the configuration server's reply. The input is what stands behind a packet's head,
// before it is encrypted.
#include "download/tracker_agent/config/getconfig_commands.h"
#include "fuzz/fuzzer.h"
#include "plugin_support/base/assertion.h"

using namespace corvale;
using namespace std::string_literals;

namespace {

const std::string own_fields = "\x38\0\0\0\0\0\0"s;
const std::string compressed_fields = "\x38\0\0\0\0\0\1"s;

} // namespace

std::vector<std::string> fuzz_seeds() {
    const std::string values = "\0\2\0\0\0\3\0\0\0hub\1\0\0\0a\1\0\0\0b\3\0\0\0hub\0\0\0\0\0\0\0\0"s;
    return {own_fields + values, own_fields + "\1",
            compressed_fields + plugin_support::compress_fields(values)};
}

void fuzz_one(std::string_view input) {
    packet reply{.rest = std::string(input)};
    reply.encrypt();
    const std::string bytes = reply.join();
    const std::vector<char> exact(bytes.begin(), bytes.end());
    cmd_getconfig_resp decoded;
    try {
        decoded.decode(exact.data(), exact.size());
    } catch (const std::exception&) {
        return;
    }
    vorhelm_assert(decoded.result == 0 || decoded.values.empty());
}
