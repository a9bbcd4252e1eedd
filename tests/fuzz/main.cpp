// The driver of every fuzzer:
//
//     fuzz_NAME [SECONDS]    mutates the seeds for that long (60 by default)
//     fuzz_NAME FILE         runs one input again
//
// The input of a run that dies is left in the current folder as fuzz-finding.
#include "fuzz/fuzzer.h"

#include <algorithm>
#include <array>
#include <chrono>
#include <csignal>
#include <cstdint>
#include <fcntl.h>
#include <fstream>
#include <iostream>
#include <iterator>
#include <random>
#include <unistd.h>

// Sanitizers end with abort(), so that the handler below saves the input.
extern "C" [[gnu::visibility("default")]] const char* __asan_default_options() {
    return "abort_on_error=1";
}
extern "C" [[gnu::visibility("default")]] const char* __ubsan_default_options() {
    return "abort_on_error=1";
}

namespace {

constexpr unsigned hang_seconds = 30;

std::string current_input;

void save_input_and_die(int signal) {
    const int file = open("fuzz-finding", O_WRONLY | O_CREAT | O_TRUNC, 0600);
    [[maybe_unused]] const ssize_t written = write(file, current_input.data(), current_input.size());
    std::signal(signal, SIG_DFL);
    std::raise(signal);
}

class mutator {
public:
    explicit mutator(std::vector<std::string> seeds) : seeds_(std::move(seeds)) {}

    // Returns a seed with one to eight mutations.
    std::string next() {
        std::string input = any_seed();
        for (std::size_t count = std::size_t{1} << below(4); count > 0; --count) mutate(input);
        return input;
    }

private:
    std::size_t below(std::size_t limit) { return random_() % limit; }
    const std::string& any_seed() { return seeds_[below(seeds_.size())]; }

    void mutate(std::string& input) {
        const std::size_t at = below(input.size() + 1), length = 1 + below(8);
        switch (below(8)) {
        case 0: input.resize(at); break;
        case 1: input.erase(at, length); break;
        case 2: input.insert(at, std::size_t{1} << below(14), static_cast<char>(random_())); break;
        case 3: input.replace(at, 1, 1, static_cast<char>(random_())); break;
        case 4: input.replace(at, length, extreme_number(length)); break;
        case 5: input.insert(at, any_slice()); break;
        case 6: input.replace(at, 1, 1, static_cast<char>(input[at] + below(5) - 2)); break;
        default: input.replace(at, 1, 1, static_cast<char>(input[at] ^ (1 << below(8))));
        }
    }

    // Returns 0, -1 or a value near a sign change, in either byte order.
    std::string extreme_number(std::size_t length) {
        constexpr std::array<char, 5> edges{'\x00', '\x01', '\x7F', '\x80', '\xFF'};
        std::string number(length, below(2) ? '\x00' : '\xFF');
        (below(2) ? number.front() : number.back()) = edges[below(edges.size())];
        return number;
    }

    std::string any_slice() {
        const std::string& seed = any_seed();
        return seed.substr(below(seed.size() + 1), 1 + below(64));
    }

    const std::vector<std::string> seeds_;
    std::mt19937_64 random_{std::random_device()()};
};

// The copy ends where its allocation ends, so that the address sanitizer sees a read past the input.
void run(std::string input) {
    current_input = std::move(input);
    const std::vector<char> exact(current_input.begin(), current_input.end());
    fuzz_one({exact.data(), exact.size()});
}

void fuzz_for(std::chrono::seconds duration) {
    for (const int signal : {SIGABRT, SIGALRM}) std::signal(signal, save_input_and_die);
#ifndef __SANITIZE_ADDRESS__
    std::signal(SIGSEGV, save_input_and_die);
#endif
    mutator inputs(fuzz_seeds());
    std::uint64_t runs = 0;
    for (const auto end = std::chrono::steady_clock::now() + duration; std::chrono::steady_clock::now() < end;
         ++runs) {
        alarm(hang_seconds);
        run(inputs.next());
    }
    alarm(0);
    std::cout << runs << " inputs, no finding\n";
}

} // namespace

int main(int argc, char** argv) {
    const std::string argument = argc > 1 ? argv[1] : "60";
    if (!argument.empty() && argument.find_first_not_of("0123456789") == argument.npos) {
        fuzz_for(std::chrono::seconds(std::stoi(argument)));
        return 0;
    }
    std::ifstream file(argument, std::ios::binary);
    if (!file) {
        std::cerr << "cannot read " << argument << '\n';
        return 2;
    }
    run({std::istreambuf_iterator<char>(file), {}});
}
