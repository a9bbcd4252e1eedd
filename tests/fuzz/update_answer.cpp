// Fuzzes the reader of the update server's answers. The first byte chooses whether the rest is encrypted.
#include "fuzz/fuzzer.h"
#include "plugin_support/wire/packet.h"
#include "plugins/update/update_command.h"

using namespace std::string_literals;

std::vector<std::string> fuzz_seeds() {
    const std::string update = "e\0\0\0\0\1\0\0\0\0\0\0\0\0\2ok\0e\0\0\0\1\0\0\0\1a\0\0\0\1b"s;
    return {"\0"s + update, "\1" + update, "\1e\0\0\0\0\1\0\0\0\0\1\0\0\0\0"s};
}

void fuzz_one(std::string_view input) {
    if (input.empty()) return;
    plugin_support::packet answer{.sequence = 7, .rest = std::string(input.substr(1))};
    if (input[0] % 2 != 0) answer.encrypt();
    const std::string bytes = answer.join();
    try {
        quorel::cmd_update_commit_resp().decode(bytes.data(), bytes.size());
    } catch (const plugin_support::p2p_cmd_exception&) {
    }
}
