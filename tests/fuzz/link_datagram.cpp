// Fuzzes the reader of the ping server's datagrams.
#include "fuzz/fuzzer.h"
#include "sync_engine/session/link/link_datagrams.h"
#include "sync_engine/session/link/udp_scrambler.h"

using namespace halvesta;
using namespace std::string_literals;

std::vector<std::string> fuzz_seeds() {
    const std::string header(33, '\0');
    const std::string notice = "gp" + header + "\0\0\0\4\0\0\0\7"s;
    const std::string redirection = "gn" + header + "\0\0\0\15\1\177\0\0\1\0\0\0\2\1\2\3\4"s;
    return {notice, redirection, udp_scramble(1, notice), udp_scramble(2, redirection)};
}

void fuzz_one(std::string_view input) {
    decode_datagram(input);
}
