#pragma once

#include "framework/connect/wait_objects_thread.h"

#include <list>
#include <optional>

namespace framework {

class asyn_io_operation;

// Serves accepts in port-less mode: a thread waits on one event per accept, and posts the record when it has
// a connection or an error. At most `max_accepting` accepts wait at once; the others queue in order of
// arrival.
//
// A listener signals only one event, so of several accepts that wait on it only the last one admitted is
// woken. Thread-safe.
class accept_manager final : private i_wait_objects_thread_notify {
public:
    static constexpr std::size_t max_accepting = 50;

    // Returns false if the thread cannot be started.
    bool start();
    // Ends all accepts with operation_aborted and joins the thread, if it was started.
    void stop();

    // Starts an accept on a pending record. Only between start and stop.
    void add_request(asyn_io_operation& record, platform::handle listener);
    // Ends the listener's accepts with operation_aborted. Call it before closing the listener.
    void cancel(platform::handle listener);

private:
    struct request {
        asyn_io_operation& record;
        platform::handle listener;
        platform::unique_handle event; // once it is admitted
    };
    using request_list = std::list<request>;

    void on_event(platform::handle event) override;

    // Under the lock.
    void admit_requests();
    void try_accept(request_list::iterator accept);
    void finish_accept(request_list& from, request_list::iterator accept, std::uint32_t error);
    void abort_requests(std::optional<platform::handle> listener); // of all listeners if none is given

    std::mutex lock_;
    request_list accepting_;
    request_list queued_; // empty unless accepting_ is full
    std::optional<wait_objects_thread> thread_;
};

} // namespace framework
