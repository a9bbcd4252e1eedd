// The object behind a socket handle. Private to the platform layer.
#pragma once

#include "platform/internal/descriptor.h"
#include "platform/internal/object_table.h"
#include "platform/net/internal/socket_binding.h"
#include "platform/net/internal/socket_transfers.h"

#include <mutex>

namespace platform {

// An open socket. All its calls run under one lock and none blocks, so closing it immediately ends every
// other use.
class socket_object final : public object {
public:
    enum class state { datagrams, unconnected, connecting, failed, connected, listening };

    socket_object(unique_descriptor descriptor, state initial_state)
        : descriptor_(std::move(descriptor)), state_(initial_state) {}
    static unique_handle open(unique_descriptor descriptor, state initial_state);

    bool start(const std::shared_ptr<queue_core>& queue, io_request& request);
    void cancel();
    void on_ready(std::uint32_t events); // called by the queue's consumer with epoll events
    void on_activity();                  // called by the activity watcher
    void on_close() override;

    bool bind(endpoint local);
    bool listen(int backlog);
    bool connect(endpoint peer);
    std::optional<accepted_socket> accept();
    std::optional<std::uint32_t> receive_datagram(void* data, std::size_t size, endpoint& from);
    bool send_datagram(const void* data, std::size_t size, endpoint to);

    bool bind_event(handle event, unsigned activities);
    std::optional<activity_report> read_activities();

    // Runs a system call that returns 0 or an errno. Returns false with last_error() set on failure.
    template <class Call>
    bool with_descriptor(Call&& call) {
        const std::scoped_lock hold(lock_);
        return is_open() && succeeds(call(descriptor_.get()));
    }

private:
    // These set last_error() when they return false.
    bool is_open() const;
    bool serves(const io_request& request);
    static bool succeeds(int error);

    bool is_connected();

    std::mutex lock_;
    unique_descriptor descriptor_; // empty once closed
    handle id_ = handle::none;
    state state_;
    socket_transfers transfers_;
    socket_binding binding_;
};

} // namespace platform
