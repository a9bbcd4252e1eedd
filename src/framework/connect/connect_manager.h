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

// Connects the TCP sockets of a frame. Only so many connects are under way at a time, and only so many
// sockets that were connected here are open; the other connects wait, and the most promising is the next.
//
// Connects are for the frame thread, between start and stop. The rest is for any thread.
class connect_manager final : private i_wait_objects_thread_notify {
public:
    explicit connect_manager(singleton_instance& engine);

    void start(); // before the frame thread
    void stop();  // on the frame thread, when nothing is delivered any more: ends all connects

    // Returns the record to its handler with the outcome. A host that has several addresses is tried at one
    // after the other.
    void request_connect(asyn_io_operation& record, platform::handle socket, std::string_view host,
                         std::uint16_t port, std::int32_t priority);

    // Closes a socket, also one that has outlived the frame. Its connect ends with operation_aborted, and
    // only then another one takes its place.
    void on_socket_closed(platform::unique_handle socket);

    // These have no effect before the start. Some of the connects that are wanted are left to other programs.
    void set_max_syn_count(std::uint32_t wanted);
    std::uint32_t get_max_syn_count() const { return max_syn_count_; }
    std::uint32_t get_syn_count() const { return syn_count_; } // waiting or under way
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
        score_map::iterator place;             // while it waits
        platform::unique_handle event;         // once it was admitted
        std::intptr_t lookup = 0;              // while one is under way
        std::vector<std::string> ip_addresses; // still to be tried
        std::string address;                   // tried last
        std::uint64_t started_at = 0;          // tick of the look-up, then of the last try
    };

    // Brings the work of other threads to the frame thread.
    class wakeup final : public completion {
    public:
        explicit wakeup(connect_manager& owner) : owner_(owner) {}
        void complete() override { owner_.on_wakeup(); }
        void abandon() override {}

    private:
        connect_manager& owner_;
    };

    std::uint32_t setting(const char* name, std::int32_t fallback) const;
    void post_wakeup(); // under the lock, while it runs
    void on_wakeup();

    // Admits what may begin.
    void pump();

    // The steps of one connect. None of them calls pump, so a long queue that fails at once costs no stack.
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

    std::mutex lock_; // for what follows
    bool running_ = false;
    bool wakeup_posted_ = false;
    wakeup wakeup_{*this};
    std::vector<platform::unique_handle> left_to_close_;
};

} // namespace framework
