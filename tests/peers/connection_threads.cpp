/*
 * Accepts connections on one thread and serves each on another, with a lock that guards the list
 * of connections and their sockets. The destructor unblocks the threads by shutting their sockets
 * down, and then joins them.
 */
#include "peers/connection_threads.h"

#include <csignal>

namespace {

// Makes writes to a closed connection fail in this thread and those that it starts.
void block_broken_pipe_signal() {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

} // namespace

connection_threads::connection_threads(service serve) : serve_(std::move(serve)) {
    acceptor_ = std::jthread([this] { accept_connections(); });
}

connection_threads::~connection_threads() {
    ::shutdown(listener_.get(), SHUT_RDWR);
    // From here on no connection is added, so the loops below reach all of them.
    acceptor_.join();
    {
        const std::scoped_lock guard(lock_);
        for (const connection& each : connections_) ::shutdown(each.socket.get(), SHUT_RDWR);
    }
    // Joined without the lock, which each thread still needs to close its socket.
    for (connection& each : connections_) each.thread.join();
}

std::size_t connection_threads::count() const {
    const std::scoped_lock guard(lock_);
    return connections_.size();
}

void connection_threads::accept_connections() {
    block_broken_pipe_signal();
    for (;;) {
        // A program that the test starts must not inherit the connection and keep it open.
        framework::plain_socket socket(::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (socket.get() == -1 && (errno == EINTR || errno == ECONNABORTED)) continue;
        if (socket.get() == -1) return;
        const std::scoped_lock guard(lock_);
        // A list never moves its elements, so the reference that the thread gets stays valid as
        // others are added.
        connection& accepted = connections_.emplace_back(std::move(socket));
        accepted.thread =
            std::jthread([this, &accepted, number = connections_.size() - 1] { serve(accepted, number); });
    }
}

void connection_threads::serve(connection& accepted, std::size_t number) {
    const ending how = serve_(accepted.socket.get(), number);
    const std::scoped_lock guard(lock_);
    if (how == ending::reset) accepted.socket.reset();
    // Cleared under the lock, so that the destructor cannot shut down a descriptor number that is
    // already in use elsewhere.
    accepted.socket = framework::plain_socket();
}
