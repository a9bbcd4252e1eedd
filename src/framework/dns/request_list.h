#pragma once

#include "framework/dns/dns_local_repository.h"
#include "framework/dns/host_db.h"
#include "framework/dns/hosts_file.h"
#include "platform/net/host_lookup.h"

#include <mutex>
#include <optional>

namespace framework {

// Sends queries to name servers.
class query_sender {
public:
    virtual bool send_query(std::string_view message, std::uint32_t server) = 0;

protected:
    ~query_sender() = default;
};

// All pending look-ups of the process, and the sources that answer them. Look-ups of one name share one
// query. An attempt ends on timeout or when no source can answer any more; the next one asks all servers and
// the system resolver, with twice the timeout.
class request_list {
public:
    explicit request_list(query_sender& sender); // throws if its event cannot be created

    // Both are thread-safe. A look-up that needs no query completes before submit returns. A cancelled
    // request never completes.
    void submit(dns_request& request);
    void cancel(const dns_request& request);

    // Aborts the look-ups of a frame that stops; with null, those that belong to no frame.
    void end_requests(const asyn_io_manager* frame);
    void clear_cache();

    // For the resolver thread, which calls work() whenever the event is set, and at least once a second while
    // work() returns true.
    platform::handle work_event() const { return work_event_.get(); }
    bool work();
    void save_addresses() { host_db_.synchronize(); } // before that thread ends
    void on_answer(const adns_answer& answer, std::uint32_t server);

private:
    struct asked_server {
        std::uint32_t address; // network byte order
        enum { not_asked, asked, refused } state = not_asked;
    };

    struct name_query {
        std::vector<dns_request*> requests;
        bool started = false;
        std::uint16_t id = 0; // unique among the queries
        std::uint32_t retries = 0;
        std::uint32_t try_started = 0; // tick
        std::vector<asked_server> servers;
        std::vector<platform::host_lookup> system_lookups; // those of earlier attempts may still succeed
    };

    using query_map = std::map<std::string, name_query>;

    bool advance_queries();
    dns_result find_locally(const std::string& name, std::vector<std::string>& addresses);
    void start(const std::string& name, name_query& query);
    void advance(query_map::iterator query);
    bool ask(const std::string& name, const name_query& query, asked_server& server);
    void ask_system(const std::string& name, name_query& query);
    void end(query_map::iterator query, dns_result result, std::vector<std::string> addresses = {});
    void notify(const std::string& name, const std::vector<dns_request*>& requests, dns_result result,
                std::vector<std::string> addresses = {});
    std::uint16_t unused_id() const;

    query_sender& sender_;
    const platform::unique_handle work_event_;
    std::mutex lock_;
    query_map queries_; // by name; each has at least one request
    dns_local_repository repository_;
    std::optional<hosts_file> hosts_; // read at the first look-up
    host_db host_db_;
};

} // namespace framework
