// Fuzzes the reader of a server's replies. The first byte chooses the framing, the second how many bytes
// arrive at a time. However a reply is split, it must give the same content.
#include "fuzz/fuzzer.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/transport/reply_reader.h"

using plugin_support::reply_reader;
using namespace std::string_literals;

namespace {

reply_reader make_reader(std::uint8_t kind) {
    if (kind % 3 == 0) return reply_reader::for_http();
    return kind % 3 == 1 ? reply_reader::for_wrapped_command() : reply_reader::for_bare_command(39);
}

// Returns the content if the reply is complete, and the number of bytes that were read.
std::pair<std::optional<std::string>, std::size_t> read(reply_reader reader, std::string_view input,
                                                        std::size_t piece) {
    std::size_t position = 0;
    while (position < input.size() && !reader.is_complete() && !reader.is_broken()) {
        vorhelm_assert(reader.bytes_wanted() > 0 &&
                       reader.bytes_wanted() <= reply_reader::max_announced_length);
        const std::string_view bytes = input.substr(position, std::min(piece, reader.bytes_wanted()));
        reader.feed(bytes);
        position += bytes.size();
    }
    if (!reader.is_complete()) return {std::nullopt, position};
    return {std::move(reader).take_content(), position};
}

} // namespace

std::vector<std::string> fuzz_seeds() {
    return {"\0\0HTTP/1.1 404 Not Found\r\nContent-Length: 0\r\n\r\n"s,
            "\1\7HTTP/1.1 200 OK\r\nContent-Length: 5\r\nServer: x\r\n\r\nhello"s,
            "\1\xFFHTTP/1.1 200 OK\r\nContent-Length: 268435456\r\n\r\nhello"s,
            "\1\xFFHTTP/1.1 200 OK\r\nContent-Length: 2\r\nX: "s + std::string(8140, 'x') + "\r\n\r\nhi",
            "\2\3" + std::string(35, 'g') + "\0\0\0\5hello"s};
}

void fuzz_one(std::string_view input) {
    if (input.size() < 2) return;
    const reply_reader reader = make_reader(input[0]);
    const std::size_t piece = 1 + static_cast<std::uint8_t>(input[1]);
    input.remove_prefix(2);
    const auto [content, length] = read(reader, input, 1); // single bytes never go beyond the reply's end
    if (content) vorhelm_assert(input.substr(0, length).ends_with(*content));
    vorhelm_assert(read(reader, input.substr(0, length), piece).first == content);
    read(reader, input, piece);
}
