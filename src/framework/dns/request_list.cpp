#include "framework/dns/request_list.h"

#include "platform/net/network.h"
#include "platform/text/text.h"
#include "platform/threads/clock.h"
#include "platform/threads/wait.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/base/exceptions.h"
#include "plugin_support/machine/address_text.h"

#include <algorithm>
#include <random>

namespace framework {
namespace {

constexpr std::uint32_t max_retries = 5;

// Returns an attempt's timeout: 1, 1, 2, 4, 8 and 16 seconds.
std::uint32_t attempt_timeout(std::uint32_t retries) {
    return 1000u << (retries == 0 ? 0 : retries - 1);
}

// Returns true for the kind of name that machines on the local network have, which no name server knows.
bool is_single_label(const std::string& name) {
    return name.size() <= 15 && std::ranges::all_of(name, [](char c) {
               return c == '-' || (platform::to_lower(c) >= 'a' && platform::to_lower(c) <= 'z');
           });
}

} // namespace

request_list::request_list(query_sender& sender)
    : sender_(sender), work_event_(platform::create_event(platform::reset::automatic)) {
    if (!work_event_) throw std::runtime_error("Create request_list Event error");
}

void request_list::submit(dns_request& request) {
    const std::scoped_lock guard(lock_);
    std::vector<std::string> addresses;
    const dns_result found = find_locally(request.name, addresses);
    if (found != dns_result::pending) return notify(request.name, {&request}, found, std::move(addresses));
    queries_[request.name].requests.push_back(&request);
    platform::set_event(work_event());
}

// Resolves the name without a query. Returns pending if a query is needed.
dns_result request_list::find_locally(const std::string& name, std::vector<std::string>& addresses) {
    if (name.empty()) return dns_result::no_host;
    if (plugin_support::string_to_ipv4(name) != INADDR_NONE)
        addresses.push_back(name);
    else
        addresses = repository_.lookup(name);
    if (!addresses.empty()) return dns_result::resolved;
    if (host_db_.recently_failed(name)) return dns_result::failed_recently;
    if (!hosts_) hosts_.emplace(platform::hosts_file());
    const std::string* const written = hosts_->lookup(name);
    if (!written) return dns_result::pending;
    addresses.push_back(*written);
    return dns_result::resolved;
}

void request_list::cancel(const dns_request& request) {
    const std::scoped_lock guard(lock_);
    const auto query = queries_.find(request.name);
    if (query == queries_.end()) return;
    std::erase(query->second.requests, &request);
    if (query->second.requests.empty()) queries_.erase(query);
}

void request_list::end_requests(const asyn_io_manager* frame) {
    const std::scoped_lock guard(lock_);
    for (auto next = queries_.begin(); next != queries_.end();) {
        const auto query = next++;
        std::vector<dns_request*>& requests = query->second.requests;
        const auto last = std::ranges::partition(
            requests, [&](const dns_request* request) { return request->frame != frame; });
        const std::vector<dns_request*> ended(last.begin(), last.end());
        requests.erase(last.begin(), last.end());
        if (!ended.empty()) notify(query->first, ended, dns_result::service_stopped);
        if (requests.empty()) queries_.erase(query);
    }
}

void request_list::clear_cache() {
    const std::scoped_lock guard(lock_);
    repository_.clear();
    hosts_.reset();
}

bool request_list::work() {
    host_db_.synchronize();
    const bool unanswered = advance_queries();
    host_db_.synchronize();
    return unanswered;
}

bool request_list::advance_queries() {
    const std::scoped_lock guard(lock_);
    for (auto next = queries_.begin(); next != queries_.end();) {
        const auto query = next++;
        debug_assert(!query->second.requests.empty());
        if (query->second.started)
            advance(query);
        else
            start(query->first, query->second);
    }
    return !queries_.empty();
}

void request_list::start(const std::string& name, name_query& query) {
    query.started = true;
    query.id = unused_id();
    query.try_started = platform::tick();
    if (!is_single_label(name))
        for (const std::string& server : platform::dns_servers())
            if (const std::uint32_t address = plugin_support::string_to_ipv4(server);
                address != INADDR_NONE && address != INADDR_ANY)
                query.servers.push_back({address});
    if (query.servers.empty() || !ask(name, query, query.servers.front())) ask_system(name, query);
}

// Finishes the query or starts its next attempt; does nothing while the current attempt may still be
// answered.
void request_list::advance(query_map::iterator entry) {
    auto& [name, query] = *entry;
    std::vector<std::string> addresses;
    std::erase_if(query.system_lookups, [&](const platform::host_lookup& lookup) {
        if (!lookup.is_finished()) return false;
        if (addresses.empty()) addresses = lookup.addresses();
        return true;
    });
    if (!addresses.empty()) return end(entry, dns_result::resolved, std::move(addresses));

    const bool reply_possible =
        !query.system_lookups.empty() ||
        std::ranges::count(query.servers, asked_server::asked, &asked_server::state) != 0;
    if (reply_possible && platform::tick() - query.try_started < attempt_timeout(query.retries)) return;
    if (query.retries == max_retries) return end(entry, dns_result::failed);

    ++query.retries;
    query.try_started = platform::tick();
    for (asked_server& server : query.servers) ask(name, query, server);
    ask_system(name, query);
}

bool request_list::ask(const std::string& name, const name_query& query, asked_server& server) {
    server.state = asked_server::not_asked;
    try {
        if (sender_.send_query(dns_package(name, query.id).build(), server.address))
            server.state = asked_server::asked;
    } catch (const plugin_support::format_exception&) { // the system resolver may still know such a name
    }
    return server.state == asked_server::asked;
}

void request_list::ask_system(const std::string& name, name_query& query) {
    query.system_lookups.emplace_back(name, work_event());
}

// Anyone can send us datagrams, so an answer is accepted only if its id, question and sender match a query.
void request_list::on_answer(const adns_answer& answer, std::uint32_t server) {
    const std::scoped_lock guard(lock_);
    const auto answered = std::ranges::find_if(queries_, [&](const auto& entry) {
        return entry.second.started && entry.second.id == answer.id() && answer.is_about_addresses() &&
               platform::equal_ignoring_case(entry.first, answer.question_name());
    });
    if (answered == queries_.end()) return;
    bool was_asked = false;
    for (asked_server& known : answered->second.servers)
        if (known.address == server && known.state != asked_server::not_asked) {
            known.state = asked_server::refused; // unless there are addresses
            was_asked = true;
        }
    if (!was_asked) return;

    std::vector<rrecord> records;
    std::vector<std::string> addresses;
    for (const rrecord& record : answer.records())
        if (answer.response_code() == 0 && !record.address.empty()) {
            records.push_back(record);
            addresses.push_back(record.address);
        }
    if (addresses.empty()) return advance(answered);
    repository_.store(answered->first, records);
    end(answered, dns_result::resolved, std::move(addresses));
}

void request_list::end(query_map::iterator query, dns_result result, std::vector<std::string> addresses) {
    const auto ended = queries_.extract(query);
    notify(ended.key(), ended.mapped().requests, result, std::move(addresses));
}

// Completes requests that have left the list; each may be destroyed as soon as it is completed.
void request_list::notify(const std::string& name, const std::vector<dns_request*>& requests,
                          dns_result result, std::vector<std::string> addresses) {
    result = host_db_.apply(name, result, addresses);
    if (host_db_.has_unsaved()) platform::set_event(work_event());
    for (dns_request* const request : requests) request->complete(result, addresses);
}

// Returns an unpredictable id that no other query has.
std::uint16_t request_list::unused_id() const {
    std::random_device random;
    for (;;) {
        const auto id = static_cast<std::uint16_t>(random());
        if (std::ranges::none_of(queries_, [&](const auto& entry) { return entry.second.id == id; }))
            return id;
    }
}

} // namespace framework
