// Fuzzes the reader of name servers' answers.
#include "framework/dns/answers.h"
#include "fuzz/fuzzer.h"

using namespace framework;

std::vector<std::string> fuzz_seeds() {
    const std::string query = dns_package("sync.norvek.example", 7).build();
    const std::string address = record(type_a, 60, "\1\2\3\4");
    return {answer_to(query, {address, address}),
            answer_to(query, {record(type_cname, 60, "\3www\xC0\x0C"), address}), answer_to(query, {}, 3)};
}

void fuzz_one(std::string_view input) {
    read_answer(input);
}
