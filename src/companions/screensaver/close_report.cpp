#include "companions/screensaver/close_report.h"

#include "platform/settings/profile.h"
#include "platform/threads/clock.h"

#include <curl/curl.h>
#include <memory>
#include <string>

namespace glimsave {
namespace {

constexpr std::uint32_t time_limit = 5000; // in ms, for connecting and then for the answer

// Encodes only what cannot stand in a request line.
std::string encode(std::string_view value) {
    constexpr std::string_view digits = "0123456789ABCDEF";
    std::string encoded;
    for (const char c : value) {
        const auto byte = static_cast<unsigned char>(c);
        if (byte > ' ' && byte <= '~' && c != '#')
            encoded += c;
        else
            encoded += {'%', digits[byte >> 4], digits[byte & 15]};
    }
    return encoded;
}

// Returns one of the media player's settings.
std::string player_setting(std::string_view key) {
    constexpr std::size_t max_length = 999;
    return platform::read_profile("C:\\lorendal.ini", "Lorendal Player", key, max_length).value_or("");
}

std::size_t ignore_body(char*, std::size_t size, std::size_t count, void*) {
    return size * count;
}

// Runs the request until the head of its answer has begun, or it has failed or takes too long.
void run(CURLM* transfers, CURL* request) {
    const auto has = [&](CURLINFO number) {
        long value = 0;
        return curl_easy_getinfo(request, number, &value) == CURLE_OK && value > 0;
    };
    bool sent = false;
    std::uint64_t end = platform::tick64() + time_limit;
    for (int running = 1;;) {
        if (curl_multi_perform(transfers, &running) != CURLM_OK || running == 0 ||
            has(CURLINFO_RESPONSE_CODE))
            return;
        const std::uint64_t now = platform::tick64();
        if (!sent && has(CURLINFO_REQUEST_SIZE)) {
            sent = true;
            end = now + time_limit;
        }
        if (now >= end) return;
        const auto wait = platform::real_time(static_cast<std::uint32_t>(end - now));
        curl_multi_poll(transfers, nullptr, 0, static_cast<int>(wait.count()) + 1, nullptr);
    }
}

} // namespace

void report_close(std::string_view reason) {
    const std::string address =
        "http://stat.lorendal.example/client/screensaver_start?mac=" + encode(player_setting("mac")) +
        "&version=" + encode(player_setting("version")) + "&clickpos=" + std::string(reason);
    const std::unique_ptr<curl_slist, decltype(&curl_slist_free_all)> fields(
        curl_slist_append(nullptr, "Cache-Control:max-age=43200"), curl_slist_free_all);
    const std::unique_ptr<CURLM, decltype(&curl_multi_cleanup)> transfers(curl_multi_init(),
                                                                          curl_multi_cleanup);
    const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> request(curl_easy_init(), curl_easy_cleanup);
    if (!fields || !transfers || !request) return;

    curl_easy_setopt(request.get(), CURLOPT_URL, address.c_str());
    curl_easy_setopt(request.get(), CURLOPT_HTTPHEADER, fields.get());
    curl_easy_setopt(
        request.get(), CURLOPT_USERAGENT,
        "Mozilla/4.0 (compatible; MSIE 7.0; Windows NT 5.2; .NET CLR 1.1.4322; .NET CLR 2.0.50727)");
    curl_easy_setopt(request.get(), CURLOPT_WRITEFUNCTION, ignore_body);
    curl_easy_setopt(request.get(), CURLOPT_QUICK_EXIT, 1L); // never waits for a name server
    curl_multi_add_handle(transfers.get(), request.get());
    run(transfers.get(), request.get());
    curl_multi_remove_handle(transfers.get(), request.get());
}

} // namespace glimsave
