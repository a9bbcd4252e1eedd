/*
 * Carries requests and replies between processes over Unix sockets that keep message boundaries. A
 * server gathers its listening socket and its clients in one epoll descriptor, so a wait on its
 * handle covers them all; answer_client() then accepts whoever is waiting and answers at most one
 * request. A client connects, sends a message and waits for the reply with a time limit. The
 * helpers report failure through errno, which the public functions turn into last_error().
 */
#include "platform/ipc/message_pipe.h"

#include "platform/files/internal/native_place.h"
#include "platform/internal/errno_table.h"
#include "platform/internal/object_table.h"
#include "platform/threads/clock.h"
#include "platform/threads/internal/real_duration.h"
#include "platform/threads/wait.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <climits>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <vector>

namespace platform {
namespace {

constexpr std::size_t max_clients = 64;
constexpr int max_waiting_clients = 64; // to be accepted
constexpr std::uint32_t retry_interval = 5;

bool fail_with_socket_error() {
    return report(socket_error(errno));
}

// The name of a pipe's socket. The address leads through the folder's descriptor, since the folder's own path
// may be longer than an address can be.
struct socket_place {
    unique_descriptor folder;
    std::string name;
    sockaddr_un address{};

    bool connect(int socket) const { return ::connect(socket, as_address(), sizeof address) == 0; }
    bool bind(int socket) const { return ::bind(socket, as_address(), sizeof address) == 0; }

private:
    const sockaddr* as_address() const { return reinterpret_cast<const sockaddr*>(&address); }
};

std::optional<socket_place> find_place(std::string_view path) {
    const auto found = locate(path);
    if (!found) return std::nullopt;
    socket_place place{found->open_parent(O_RDONLY | O_DIRECTORY), std::string(last_name(found->name()))};
    if (!place.folder) {
        fail_with_file_error();
        return std::nullopt;
    }
    // For example "/proc/self/fd/7/window-3". It is valid only in this process and while the
    // folder's descriptor is open, which is why the place owns that descriptor.
    const std::string address = "/proc/self/fd/" + std::to_string(place.folder.get()) + '/' + place.name;
    // A length equal to the array's is refused too, so that a zero from the initialised address
    // still ends the path.
    if (address.size() >= sizeof place.address.sun_path) {
        set_last_error(name_too_long);
        return std::nullopt;
    }
    place.address.sun_family = AF_UNIX;
    std::ranges::copy(address, place.address.sun_path);
    return place;
}

unique_descriptor make_socket() {
    // Non-blocking, so a connect to a server with a full queue fails with EAGAIN and a slow peer
    // cannot stall a write.
    return unique_descriptor(::socket(AF_UNIX, SOCK_SEQPACKET | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
}

// Removes the socket of a server that has ended. Returns false, with errno set, if the name is in use.
bool remove_dead_socket(const socket_place& place) {
    struct stat status;
    if (fstatat(place.folder.get(), place.name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0)
        return errno == ENOENT;
    const unique_descriptor probe = make_socket();
    if (!probe) return false;
    // Only a refused connection proves that nobody listens. A full queue gives EAGAIN and counts
    // as in use, and so does a file that is no socket, which is therefore never deleted.
    const bool is_dead = S_ISSOCK(status.st_mode) && !place.connect(probe.get()) && errno == ECONNREFUSED;
    if (!is_dead) errno = EADDRINUSE;
    return is_dead && unlinkat(place.folder.get(), place.name.c_str(), 0) == 0;
}

// Returns an empty descriptor, with errno set, on failure.
unique_descriptor listen_at(const socket_place& place) {
    // Servers start one after the other, so that none takes the name of one that does not listen yet. Some
    // network file systems cannot lock a folder.
    while (flock(place.folder.get(), LOCK_EX) != 0 && errno == EINTR) {
    }
    // The folder's lock outlasts this function: it goes when the caller's socket_place closes the
    // descriptor, after listen(). Probing, removing and binding are thus one step to other
    // servers.
    unique_descriptor listener = make_socket();
    const bool listens = listener && remove_dead_socket(place) &&
                         fchmod(listener.get(), 0600) == 0 && // the file gets the socket's permissions
                         place.bind(listener.get()) && ::listen(listener.get(), max_waiting_clients) == 0;
    return listens ? std::move(listener) : unique_descriptor();
}

bool is_same_user(int socket) {
    ucred peer{};
    socklen_t size = sizeof peer;
    static const uid_t own = geteuid();
    // Compares the user the peer had when it connected. Even root is refused unless the server
    // runs as root.
    return getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) == 0 && peer.uid == own;
}

bool write_message(int socket, std::string_view message) {
    // Without MSG_NOSIGNAL, writing to a peer that has gone would raise SIGPIPE and by default end
    // the process.
    return ::send(socket, message.data(), message.size(), MSG_NOSIGNAL) >= 0;
}

// Returns false if nothing comes in time.
bool wait_for_message(int socket, std::uint32_t milliseconds) {
    // A fixed end, so that interrupted polls do not start the full time again.
    const auto end = std::chrono::steady_clock::now() + real_duration(milliseconds);
    pollfd asked{socket, POLLIN, 0};
    int ready;
    do {
        // Rounded up, since 0.4 ms left would otherwise become a poll of 0 and end the wait early.
        // The clamp keeps a passed end from turning negative, which poll() takes as no limit.
        const auto left =
            std::chrono::ceil<std::chrono::milliseconds>(end - std::chrono::steady_clock::now());
        ready = ::poll(&asked, 1, static_cast<int>(std::clamp<std::int64_t>(left.count(), 0, INT_MAX)));
    } while (ready < 0 && errno == EINTR);
    // A closed connection also counts as ready; read_message() then shows it.
    return ready > 0;
}

// Returns an empty message at the end of the connection too, and nullopt, with errno set, on failure.
std::optional<std::string> read_message(int socket) {
    // Returns the whole length of the next message and leaves it queued, so the buffer fits
    // exactly. A second reader of this socket could take the message in between.
    const ssize_t size = ::recv(socket, nullptr, 0, MSG_PEEK | MSG_TRUNC);
    if (size < 0) return std::nullopt;
    std::string message(static_cast<std::size_t>(size), '\0');
    if (::recv(socket, message.data(), message.size(), 0) < 0) return std::nullopt;
    return message;
}

// The client list has no lock, so only one thread at a time may call answer_client(). Destroying
// the server leaves the socket's file behind; whoever opens the path next removes it as dead.
class pipe_server final : public waitable {
public:
    pipe_server(unique_descriptor listener, unique_descriptor events)
        : listener_(std::move(listener)), events_(std::move(events)) {}

    int descriptor() const override { return events_.get(); }

    // Edge-triggered, so that a client that cannot be accepted does not keep the server awake.
    bool start() { return watch(listener_.get(), EPOLLIN | EPOLLET); }

    bool answer_client(const std::function<std::string(std::string_view)>& answer) {
        epoll_event event;
        // Does not block. Events are fetched one at a time, so none can refer to a client that an
        // earlier pass has disconnected.
        while (epoll_wait(events_.get(), &event, 1, 0) == 1) {
            const int socket = event.data.fd;
            if (socket == listener_.get()) {
                accept_clients(); // the request often comes right behind
                continue;
            }
            const auto client = std::ranges::find(clients_, socket, &unique_descriptor::get);
            // Moves the client to the end as the latest to speak: with A, B, C, a request from B
            // gives A, C, B. The calls below find it there.
            std::rotate(client, client + 1, clients_.end());

            const auto request = read_message(socket);
            // An empty read is a real, empty request unless the peer has also shut down its side.
            const bool has_left = !request || (request->empty() && event.events & EPOLLRDHUP);
            const bool is_answered = !has_left && write_message(socket, answer(*request));
            if (!is_answered) disconnect(clients_.end() - 1);
            // A departure is no request, so the loop looks for the next event. Requests of other
            // clients keep the descriptor readable for the next call.
            if (!has_left) return is_answered;
        }
        return true;
    }

private:
    bool watch(int socket, std::uint32_t events) {
        epoll_event event{.events = events, .data = {.fd = socket}};
        return epoll_ctl(events_.get(), EPOLL_CTL_ADD, socket, &event) == 0;
    }

    void accept_clients() {
        // Runs until accept4() fails, because the edge-triggered listener does not announce
        // clients left in the queue again until another event.
        for (;;) {
            unique_descriptor client(
                accept4(listener_.get(), nullptr, nullptr, SOCK_NONBLOCK | SOCK_CLOEXEC));
            if (!client) return;
            if (!is_same_user(client.get()) || !watch(client.get(), EPOLLIN | EPOLLRDHUP)) continue;
            // At the limit the client silent longest makes room, so idle connections cannot keep
            // new ones out.
            if (clients_.size() == max_clients) disconnect(clients_.begin());
            clients_.push_back(std::move(client));
        }
    }

    void disconnect(std::vector<unique_descriptor>::iterator client) {
        // Closing it is not enough while a forked process still has a copy.
        epoll_ctl(events_.get(), EPOLL_CTL_DEL, client->get(), nullptr);
        // Erasing shifts by move assignment, which swaps descriptors here, so the erased one ends
        // up last and is closed with that element.
        clients_.erase(client);
    }

    const unique_descriptor listener_;
    const unique_descriptor events_;
    std::vector<unique_descriptor> clients_; // first the one that has been silent longest
};

class pipe_client final : public waitable {
public:
    explicit pipe_client(unique_descriptor socket) : socket_(std::move(socket)) {}

    int descriptor() const override { return socket_.get(); }

private:
    const unique_descriptor socket_;
};

} // namespace

unique_handle create_message_pipe(std::string_view path) {
    const auto place = find_place(path);
    if (!place) return {};
    unique_descriptor listener = listen_at(*place);
    // Skipped when listening failed, so errno still holds that failure for the report below.
    unique_descriptor events(listener ? epoll_create1(EPOLL_CLOEXEC) : -1);
    if (events) {
        const auto server = std::make_shared<pipe_server>(std::move(listener), std::move(events));
        if (server->start()) return unique_handle(add_object(server));
    }
    fail_with_socket_error();
    return {};
}

bool answer_client(handle server, const std::function<std::string(std::string_view)>& answer) {
    const auto found = find<pipe_server>(server);
    return !found || found->answer_client(answer);
}

unique_handle connect_message_pipe(std::string_view path, std::uint32_t milliseconds) {
    const auto place = find_place(path);
    if (!place) return {};
    unique_descriptor socket = make_socket();
    const std::uint64_t end = tick64() + milliseconds;
    // EAGAIN means that the server's queue is full, and is the only failure worth another try.
    // With a limit of 0 there is a single attempt.
    while (!socket || !place->connect(socket.get())) {
        if (errno != EAGAIN || tick64() >= end) {
            fail_with_socket_error();
            return {};
        }
        sleep(retry_interval);
    }
    return unique_handle(add_object(std::make_shared<pipe_client>(std::move(socket))));
}

bool send_message(handle client, std::string_view message) {
    const auto found = find<pipe_client>(client);
    return found && (write_message(found->descriptor(), message) || fail_with_socket_error());
}

std::optional<std::string> receive_message(handle client, std::uint32_t milliseconds) {
    // This reference keeps the socket open during the wait even if another thread closes the
    // handle.
    const auto found = find<pipe_client>(client);
    if (!found) return std::nullopt;
    if (!wait_for_message(found->descriptor(), milliseconds)) {
        set_last_error(socket_timed_out);
        return std::nullopt;
    }
    auto message = read_message(found->descriptor());
    // An empty reply looks like the end of the connection and is reported as a broken pipe, so
    // servers must answer with some text.
    if (message && !message->empty()) return message;
    set_last_error(broken_pipe);
    return std::nullopt;
}

} // namespace platform
