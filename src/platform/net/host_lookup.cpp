#include "platform/net/host_lookup.h"

#include "platform/threads/wait.h"

#include <algorithm>
#include <arpa/inet.h>
#include <atomic>
#include <mutex>
#include <netdb.h>

namespace platform {
namespace {

using resolve_function = std::function<std::vector<std::string>(const std::string&)>;

std::vector<std::string> resolve_with_system(const std::string& host) {
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM; // otherwise each address is returned once per socket type
    addrinfo* first = nullptr;
    if (::getaddrinfo(host.c_str(), nullptr, &wanted, &first) != 0) return {};
    const std::unique_ptr<addrinfo, decltype(&::freeaddrinfo)> list(first, ::freeaddrinfo);

    // The result repeats an address if the hosts file also has an IPv6 line for the name.
    std::vector<std::string> addresses;
    for (const addrinfo* entry = first; entry; entry = entry->ai_next) {
        char text[INET_ADDRSTRLEN];
        ::inet_ntop(AF_INET, &reinterpret_cast<const sockaddr_in*>(entry->ai_addr)->sin_addr, text,
                    sizeof text);
        if (std::ranges::find(addresses, text) == addresses.end()) addresses.emplace_back(text);
    }
    return addresses;
}

std::mutex replacement_lock;
resolve_function replacement;

resolve_function current_resolve_function() {
    const std::scoped_lock hold(replacement_lock);
    return replacement ? replacement : resolve_with_system;
}

} // namespace

struct host_lookup::outcome {
    std::atomic<bool> is_finished{false};
    std::vector<std::string> addresses; // constant once is_finished is set
};

host_lookup::host_lookup(const std::string& host, handle event) : outcome_(std::make_shared<outcome>()) {
    const auto body = [host, event, outcome = outcome_, resolve = current_resolve_function()] {
        outcome->addresses = resolve(host);
        outcome->is_finished = true;
        set_event(event); // fails harmlessly if the event was closed
    };
    if (start_thread(body)) return;
    outcome_->is_finished = true;
    set_event(event);
}

bool host_lookup::is_finished() const {
    return outcome_->is_finished;
}

std::vector<std::string> host_lookup::addresses() const {
    return is_finished() ? outcome_->addresses : std::vector<std::string>();
}

void replace_host_lookup(resolve_function resolve) {
    const std::scoped_lock hold(replacement_lock);
    replacement = std::move(resolve);
}

} // namespace platform
