// Fuzzes what an FTP pipe makes of the bytes on its control connection.
#include "download/pipes/ftp/ftp_dialogue.h"
#include "fuzz/fuzzer.h"
#include "plugin_support/base/assertion.h"

using namespace ferrant;

namespace {

struct reading {
    std::vector<ftp_reply> replies;
    bool is_broken = false;
};

// Reads the input as it arrives in parts of this size. Each part has memory of its own, for the sanitizer.
reading read_in_parts(std::string_view input, std::size_t part_size) {
    ftp_reply_reader reader;
    reading result;
    std::string unread;
    for (std::size_t at = 0; at < input.size() && !reader.is_broken(); at += part_size) {
        unread.append(input.substr(at, part_size));
        for (bool has_reply = true; has_reply;) {
            const std::vector<char> exact(unread.begin(), unread.end());
            const auto [consumed, reply] = reader.read({exact.data(), exact.size()});
            vorhelm_assert(consumed <= unread.size());
            unread.erase(0, consumed);
            has_reply = reply.has_value();
            if (reply) result.replies.push_back(*reply);
        }
    }
    result.is_broken = reader.is_broken();
    return result;
}

void check_answer(const file_answer& answer) {
    const auto& [file, body] = answer;
    vorhelm_assert(file.size <= file_description::max_size);
    if (body) vorhelm_assert(file.size != 0 ? body->end() == file.size : body->is_full_range());
}

// Lets the replies answer the commands of a pipe that fetches one range after another.
void play(const std::vector<ftp_reply>& replies, const char* url_text) {
    plugin_support::url_record url;
    parse_url(url_text, url);
    ftp_dialogue dialogue(*make_ftp_target(url));
    using turn = ftp_dialogue::turn;
    for (auto next = replies.begin();;) {
        switch (dialogue.next()) {
        case turn::send_command:
            vorhelm_assert(dialogue.command().find('\n') == dialogue.command().size() - 1);
            [[fallthrough]];
        case turn::start_tls: dialogue.done(); break;
        case turn::connect_data:
            vorhelm_assert(dialogue.data_port() != 0);
            dialogue.done();
            break;
        case turn::idle: dialogue.ask(5); break;
        case turn::transfer:
            check_answer(dialogue.answer().value());
            dialogue.ask(7);
            break;
        case turn::read_reply:
            if (next == replies.end()) return;
            dialogue.on_reply(*next++);
            break;
        case turn::give_up: return;
        }
    }
}

} // namespace

std::vector<std::string> fuzz_seeds() {
    const std::string transfer =
        "213 10\r\n229 Extended (|||6446|)\r\n350 From there\r\n150 Here\r\n226 Done\r\n";
    return {
        "220-Hello\r\n220 Ready\r\n331 Password?\r\n230 Welcome\r\n200 Binary\r\n" + transfer + transfer,
        "120 Wait\r\n220 Ready\r\n234 Go on\r\n230 In\r\n200 0\r\n200 P\r\n200 Binary\r\n" + transfer,
        "220 Ready\n230 In\n200 Binary\n500 No SIZE\n500 No EPSV\n227 (127,0,0,1,4,2)\n125 Here\n426 Cut\n" +
            transfer,
        "220 Ready\r\n230 In\r\n200 Binary\r\n213 3\r\n213 0\r\n229 (!!!7!)\r\n150 Here\r\n421 Bye\r\n",
    };
}

// How the bytes are split makes no difference.
void fuzz_one(std::string_view input) {
    const reading whole = read_in_parts(input, input.size());
    for (const std::size_t part_size : {3, 100}) {
        const reading split = read_in_parts(input, part_size);
        vorhelm_assert(split.replies == whole.replies);
        vorhelm_assert(split.is_broken == whole.is_broken);
    }
    for (const char* const url : {"ftp://me:secret@host/a/b?c", "ftps://host/%2Fa"}) play(whole.replies, url);
}
