// Fuzzes the reader of the statistics server's replies, from behind their encryption.
#include "fuzz/fuzzer.h"
#include "plugin_support/wire/packet.h"
#include "plugins/stat/cmd_report_statistic.h"

using plugin_support::packet;
using namespace std::string_literals;

std::vector<std::string> fuzz_seeds() {
    const std::string fields = "\10\0\0\0d1:ai1ee"s;
    return {"\0\0\0\0\0\0\2\0"s + fields, "\0\0\0\0\0\1\2\0"s + plugin_support::compress_fields(fields)};
}

void fuzz_one(std::string_view input) {
    packet reply{.sequence = 1, .rest = std::string(input)};
    reply.encrypt();
    const std::string bytes = reply.join();
    zu_stat::cmd_report_statistic_resp().Decode(bytes.data(), static_cast<std::uint32_t>(bytes.size()));
}
