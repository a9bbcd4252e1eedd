// Fuzzes the reader of the sync service's answers. An input is a packet whose body is not encrypted.
#include "fuzz/fuzzer.h"
#include "sync_engine/session/commands/change_commands.h"
#include "sync_engine/session/commands/packets.h"
#include "sync_engine/session/commands/upload_check.h"

using namespace halvesta;
using namespace std::string_literals;

namespace {

std::unique_ptr<cmd> make_answer(std::uint8_t code) {
    switch (code) {
    case 101: return std::make_unique<cmd_halvesta_getstring_resp>();
    case 102: return std::make_unique<cmd_halvesta_login_resp>();
    case 104: return std::make_unique<cmd_halvesta_authcode_resp>();
    case 105: return std::make_unique<cmd_halvesta_ping_resp>();
    case 106: return std::make_unique<cmd_halvesta_update_resp>();
    case 107: return std::make_unique<cmd_halvesta_commit_resp>();
    default: return std::make_unique<cmd_halvesta_upload_in_sec_resp>();
    }
}

void decode(std::uint8_t code, std::string_view packet) {
    try {
        make_answer(code)->decode(packet.data(), packet.size());
    } catch (const std::exception&) { // says what is wrong with it
    }
}

} // namespace

std::vector<std::string> fuzz_seeds() {
    this_client.peer_id = "PEER-ID-16-CHARS";
    set_session_key("0123456789ABCDEF");
    const std::string space(16, '\0'), text = "\0\0\0\1a"s, one = "\0\0\0\1"s;
    const std::string change = "\1\0\0\0\0\2/a"s + text + std::string(9, '\0');
    const std::string file = text + text + "\x2A\x97"s + one + one + text + one; // lacks one chunk
    const std::pair<std::uint8_t, std::string> bodies[] = {
        {101, "\0\0"s + text + std::string(8, '\0')},
        {102, "\0\0"s + text + one + space + text + text},
        {104, "\0\0"s + text},
        {105, "\0\0"s + one + one + space + one},
        {106, "\0\0"s + space + one + '\1' + one + change + one + text},
        {107, "\0\0"s + one + text + "\0\0"s + space + one},
        {109, "\0\0"s + one + file},
    };
    std::vector<std::string> seeds{encode_answer(109, bodies[6].second, ssr_command::compressed)};
    for (const auto& [code, body] : bodies) seeds.push_back(encode_answer(code, body, ssr_command::plain));
    return seeds;
}

void fuzz_one(std::string_view input) {
    if (input.size() < ssr_command::header_length) return;
    const auto code = static_cast<std::uint8_t>(input[1]);
    decode(code, input);
    decode(code, encode_answer(code, std::string(input.substr(ssr_command::header_length))));
}
