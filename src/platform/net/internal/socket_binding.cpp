#include "platform/net/internal/socket_binding.h"

#include "platform/internal/descriptor.h"
#include "platform/internal/errno_table.h"
#include "platform/net/internal/socket_object.h"
#include "platform/threads/wait.h"

#include <array>
#include <cerrno>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/socket.h>
#include <system_error>
#include <thread>

namespace platform {
namespace {

constexpr unsigned reading = socket_readable | socket_incoming;
constexpr unsigned writing = socket_writable | socket_connected;

// One thread that watches all of the process's sockets that are bound to events. It starts on first use and
// never ends.
class activity_watcher {
public:
    // Returns the watcher, or null with errno set if it cannot be started.
    static activity_watcher* get() {
        try {
            static activity_watcher* const watcher = new activity_watcher;
            return watcher;
        } catch (const std::system_error& failure) {
            errno = failure.code().value();
            return nullptr;
        }
    }

    // Arms a one-shot notification of the socket. Returns false with errno set on failure.
    bool watch(int descriptor, handle socket, unsigned activities, bool watched_before) {
        epoll_event event{.events = EPOLLONESHOT, .data = {.u64 = static_cast<std::uint64_t>(socket)}};
        if (activities & reading) event.events |= EPOLLIN;
        if (activities & writing) event.events |= EPOLLOUT;
        const int change = watched_before ? EPOLL_CTL_MOD : EPOLL_CTL_ADD;
        return ::epoll_ctl(poll_.get(), change, descriptor, &event) == 0;
    }

    void unwatch(int descriptor) { ::epoll_ctl(poll_.get(), EPOLL_CTL_DEL, descriptor, nullptr); }

private:
    activity_watcher() : poll_(::epoll_create1(EPOLL_CLOEXEC)) {
        if (!poll_) throw std::system_error(errno, std::generic_category(), "no watch over sockets");
        std::thread([this] { run(); }).detach();
    }

    void run() {
        std::array<epoll_event, 64> events;
        while (true) {
            const int count = ::epoll_wait(poll_.get(), events.data(), events.size(), -1);
            for (int i = 0; i < count; ++i)
                if (const auto found = find_object(handle(events[i].data.u64)))
                    static_cast<socket_object&>(*found).on_activity();
        }
    }

    const unique_descriptor poll_;
};

std::uint32_t take_socket_error(int descriptor) {
    int error = 0;
    socklen_t length = sizeof error;
    if (::getsockopt(descriptor, SOL_SOCKET, SO_ERROR, &error, &length) != 0) error = errno;
    return socket_error(error);
}

} // namespace

int socket_binding::bind(int descriptor, handle socket, handle event, unsigned wanted, unsigned possible) {
    event_ = event;
    wanted_ = wanted;
    awaited_ = wanted & possible;
    happened_ = 0;
    error_ = 0;
    return watch(descriptor, socket);
}

int socket_binding::await(int descriptor, handle socket, unsigned activities) {
    const unsigned more = activities & wanted_ & ~awaited_;
    if (!more) return 0;
    awaited_ |= more;
    return watch(descriptor, socket);
}

unsigned socket_binding::probe(int descriptor, handle socket) {
    pollfd state{.fd = descriptor, .events = POLLIN | POLLOUT, .revents = 0};
    ::poll(&state, 1, 0);
    unsigned happened = 0;
    if (state.revents & (POLLIN | POLLERR | POLLHUP)) happened |= reading;
    if (state.revents & (POLLOUT | POLLERR | POLLHUP)) happened |= writing;
    happened &= awaited_;
    if (happened) {
        if (happened & socket_connected) error_ = take_socket_error(descriptor);
        awaited_ &= ~happened;
        happened_ |= happened;
        set_event(event_); // fails harmlessly if the event was closed
    }
    watch(descriptor, socket);
    return happened;
}

activity_report socket_binding::report() {
    if (event_ != handle::none) reset_event(event_);
    return {std::exchange(happened_, 0), std::exchange(error_, 0)};
}

void socket_binding::unbind(int descriptor) {
    bind(descriptor, handle::none, handle::none, 0, 0);
}

void socket_binding::forget_connect() {
    awaited_ &= ~socket_connected;
    happened_ &= ~socket_connected;
}

// Arms the watcher for the awaited activities. A socket that may be re-armed later stays registered, so that
// only the first call can fail. One that only waited for its connect is removed, or all its traffic would
// pass through the watcher's epoll set.
int socket_binding::watch(int descriptor, handle socket) {
    if (awaited_) {
        activity_watcher* const watcher = activity_watcher::get();
        if (!watcher || !watcher->watch(descriptor, socket, awaited_, watched_)) return errno;
        watched_ = true;
    } else if (watched_ && !(wanted_ & ~socket_connected)) {
        activity_watcher::get()->unwatch(descriptor);
        watched_ = false;
    }
    return 0;
}

} // namespace platform
