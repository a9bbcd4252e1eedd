#pragma once

#include "framework/connect/connect_history.h"
#include "framework/connect/connect_manager_object.h"
#include "framework/connect/connect_statistics.h"
#include "framework/connect/wait_objects_thread_manager.h"

#include <optional>
#include <random>
#include <set>

namespace framework {

class asyn_io_operation;
struct singleton_instance;

// Connects a frame's TCP sockets within two limits: on half-open connects, and on open sockets that were
// connected here. Other connects wait, and the one with the best score goes next.
//
// Connects are requested on the frame thread, between start and stop. The other methods are thread-safe.
class connect_manager final : private i_wait_objects_thread_notify {
public:
    explicit connect_manager(singleton_instance& engine);

    void start(); // before the frame thread starts
    void stop();  // on the frame thread, after its loop has ended; aborts all connects

    // Queues a connect, whose result is delivered to the record's handler. A host's addresses are tried in
    // turn, beginning with the one that did best before.
    void request_connect(asyn_io_operation& record, platform::handle socket, std::string_view host,
                         std::uint16_t port, std::int32_t priority);

    // Closes a socket, even one that has outlived the frame. Its connect completes with operation_aborted,
    // and only then is another admitted in its place.
    void on_socket_closed(platform::unique_handle socket);

    // The setters have no effect before start. Part of the wanted half-open limit is reserved for other
    // programs.
    void set_max_syn_count(std::uint32_t wanted);
    std::uint32_t get_max_syn_count() const { return max_syn_count_; }
    std::uint32_t get_syn_count() const { return syn_count_; } // waiting or half-open
    void set_max_connection(std::uint32_t wanted);
    std::uint32_t get_max_connection() const { return max_connection_; }
    std::uint32_t get_connection_count() const { return connection_count_; }

    CConnectManager& reports() { return *reports_; }

private:
    struct connecting_info;
    using score_map = std::multimap<std::int64_t, connecting_info*, std::greater<>>;

    struct connecting_info {
        asyn_io_operation& operation;
        platform::handle socket;
        std::string host;
        std::uint16_t port;
        std::uint64_t requested_at;            // tick
        score_map::iterator place;             // its position in waiting_queue_, while it waits
        platform::unique_handle event;         // set once it is admitted
        std::intptr_t lookup = 0;              // the pending DNS look-up, or 0
        std::vector<std::string> ip_addresses; // still to be tried
        std::string address;                   // tried last
        std::uint64_t started_at = 0;          // tick of the look-up, then of the last attempt
    };

    // A packet that makes the frame thread do the work that other threads have requested.
    class wakeup final : public completion {
    public:
        explicit wakeup(connect_manager& owner) : owner_(owner) {}
        void complete() override { owner_.on_wakeup(); }
        void abandon() override {}

    private:
        connect_manager& owner_;
    };

    std::uint32_t setting(const char* name, std::int32_t fallback) const;
    void post_wakeup(); // requires the lock and running_
    void on_wakeup();

    // Admits as many waiting connects as the limits allow.
    void pump();

    // The steps of one connect. None calls pump, so a long queue of immediate failures does not recurse.
    void admit(connecting_info& info);
    void start_lookup(connecting_info& info);
    void on_event(platform::handle event) override;
    void on_lookup_done(connecting_info& info);
    void on_connect_event(connecting_info& info);
    void start_connect(connecting_info& info);
    std::uint32_t try_address(connecting_info& info);
    void finish(connecting_info& info, std::uint32_t error);
    void remove(connecting_info& info);
    void close_socket(platform::unique_handle socket);
    void publish_counts();
    static void complete(asyn_io_operation& record, std::int32_t error);

    singleton_instance& engine_;
    const com_ptr<CConnectManager> reports_ = platform::make_object<CConnectManager>();

    std::map<platform::handle, connecting_info> connects_; // by socket
    score_map waiting_queue_;
    std::map<platform::handle, connecting_info*> connecting_queue_; // by event
    std::set<platform::handle> admitted_sockets_;                   // until they are closed
    std::optional<wait_objects_thread_manager> wait_objects_;
    connect_history history_;
    connect_statistics statistics_;
    std::minstd_rand random_{std::random_device{}()};

    std::atomic<std::uint32_t> max_syn_count_{0};
    std::atomic<std::uint32_t> max_connection_{0};
    std::atomic<std::uint32_t> syn_count_{0};
    std::atomic<std::uint32_t> connection_count_{0};

    std::mutex lock_; // guards the members below
    bool running_ = false;
    bool wakeup_posted_ = false;
    wakeup wakeup_{*this};
    std::vector<platform::unique_handle> sockets_to_close_;
};

} // namespace framework
