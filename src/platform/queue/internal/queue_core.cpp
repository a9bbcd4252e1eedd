#include "platform/queue/internal/queue_core.h"

#include "platform/net/internal/socket_object.h"
#include "platform/threads/internal/real_duration.h"
#include "platform/threads/wait.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>
#include <sys/eventfd.h>
#include <system_error>

namespace platform {
namespace {

constexpr std::uint64_t wake_event_id = 0; // no socket has this id

// The remaining time of a wait, as a timeout for epoll_wait.
class time_left {
public:
    using clock = std::chrono::steady_clock;

    explicit time_left(std::uint32_t milliseconds)
        : infinite_(milliseconds == infinite), end_(clock::now() + real_duration(milliseconds)) {}

    int get() const {
        if (infinite_) return -1;
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end_ - clock::now()).count();
        return static_cast<int>(std::clamp<std::int64_t>(left, 0, INT_MAX));
    }

private:
    const bool infinite_;
    const clock::time_point end_;
};

} // namespace

queue_core::queue_core()
    : poll_(::epoll_create1(EPOLL_CLOEXEC)), wake_(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)),
      files_(std::in_place, [this](io_request& transfer) { finish(transfer); }) {
    // Edge-triggered, so that the eventfd never has to be read.
    epoll_event event{.events = EPOLLIN | EPOLLET, .data = {.u64 = wake_event_id}};
    if (!poll_ || !wake_ || ::epoll_ctl(poll_.get(), EPOLL_CTL_ADD, wake_.get(), &event) != 0)
        throw std::system_error(errno, std::generic_category(), "no completion queue");
}

io_request* queue_core::take(std::uint32_t milliseconds) {
    // Keep a flood of packets from starving the sockets: after this many in a row, serve one ready socket
    // before each packet until all have had a turn.
    constexpr unsigned max_consecutive_packets = 128;
    if (++consecutive_packets_ >= max_consecutive_packets) {
        if (ready_.empty()) find_ready_sockets(0);
        serve_next_socket();
        if (ready_.empty()) consecutive_packets_ = 0;
    }
    if (io_request* const next = next_finished()) return next;

    const time_left left(milliseconds);
    while (true) {
        const int wait = left.get();
        if (wait == 0 || finished_.try_mark_asleep()) find_ready_sockets(wait);
        if (io_request* const next = next_finished()) return next;
        if (wait == 0) return nullptr;
    }
}

io_request* queue_core::next_finished() {
    while (true) {
        if (io_request* const next = finished_.pop()) return next;
        consecutive_packets_ = 0;
        if (ready_.empty()) return nullptr;
        serve_next_socket();
    }
}

void queue_core::find_ready_sockets(int milliseconds) {
    const int count = ::epoll_wait(poll_.get(), events_.data(), events_.size(), milliseconds);
    finished_.wake_up();
    ready_ = {events_.data(), static_cast<std::size_t>(std::max(0, count))};
}

void queue_core::serve_next_socket() {
    if (ready_.empty()) return;
    const epoll_event event = ready_.front();
    ready_ = ready_.subspan(1);
    if (event.data.u64 == wake_event_id) return;
    // Only sockets are watched, so the cast is safe; one that was closed meanwhile is not found.
    if (const auto found = find_object(handle(event.data.u64)))
        static_cast<socket_object&>(*found).on_ready(event.events);
}

void queue_core::finish(io_request& request) {
    if (finished_.push(request)) ::eventfd_write(wake_.get(), 1);
}

bool queue_core::watch(int descriptor, handle socket, std::uint32_t events, bool watched_before) {
    epoll_event event{.events = events | EPOLLET, .data = {.u64 = static_cast<std::uint64_t>(socket)}};
    const int change = watched_before ? EPOLL_CTL_MOD : EPOLL_CTL_ADD;
    return ::epoll_ctl(poll_.get(), change, descriptor, &event) == 0;
}

void queue_core::unwatch(int descriptor) {
    ::epoll_ctl(poll_.get(), EPOLL_CTL_DEL, descriptor, nullptr);
}

void queue_core::end() {
    files_.reset();
    const std::scoped_lock hold(ending_);
    ended_ = true;
}

bool queue_core::ended() {
    const std::scoped_lock hold(ending_);
    return ended_;
}

} // namespace platform
