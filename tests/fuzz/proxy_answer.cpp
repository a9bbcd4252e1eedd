// Fuzzes the reader of an HTTP proxy's answer to the proxy test.
#include "framework/proxy/http_proxy_probe.h"
#include "fuzz/fuzzer.h"
#include "plugin_support/base/assertion.h"

using namespace framework;

std::vector<std::string> fuzz_seeds() {
    return {"HTTP/1.1 200 OK\r\nContent-Length: 407\r\n\r\nbody",
            "HTTP/1.0 407 Proxy Authentication Required\r\nProxy-Authenticate: Basic realm=\"x\"\r\n\r\n"};
}

// More is only wanted while the buffer has room, and how the answer is split makes no difference.
void fuzz_one(std::string_view input) {
    const auto result = judge_probe_answer(input);
    vorhelm_assert(result || input.size() < max_probe_header);
    const auto early = judge_probe_answer(input.substr(0, input.size() / 2));
    vorhelm_assert(!early || early == result);
}
