#include "peers/scripted_http_server.h"

#include <csignal>
#include <netinet/tcp.h>
#include <openssl/ssl.h>
#include <sstream>

namespace {

constexpr std::string_view head_end = "\r\n\r\n";

// One connection, with or without TLS. It blocks; a client that has gone ends it quietly.
class server_stream {
public:
    server_stream(int socket, SSL_CTX* tls) : socket_(socket), ssl_(tls ? SSL_new(tls) : nullptr, SSL_free) {
        const int on = 1;
        ::setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
        if (!ssl_) return;
        SSL_set_fd(ssl_.get(), socket);
        SSL_set_accept_state(ssl_.get());
    }

    // Returns an empty text at the end of the stream.
    std::string read_head() {
        std::string head;
        while (!head.ends_with(head_end)) {
            char bytes[4096];
            const auto length =
                ssl_ ? SSL_read(ssl_.get(), bytes, sizeof bytes) : ::read(socket_, bytes, sizeof bytes);
            if (length <= 0) return {};
            head.append(bytes, length);
        }
        return head;
    }

    void write(std::string_view bytes) {
        while (!bytes.empty()) {
            const auto length = ssl_ ? SSL_write(ssl_.get(), bytes.data(), static_cast<int>(bytes.size()))
                                     : ::write(socket_, bytes.data(), bytes.size());
            if (length <= 0) return;
            bytes.remove_prefix(length);
        }
    }

    void send_closing_alert() {
        if (ssl_) SSL_shutdown(ssl_.get());
    }

private:
    int socket_;
    std::unique_ptr<SSL, decltype(&SSL_free)> ssl_;
};

// Makes writes to a closed connection fail in this thread and those that it starts.
void block_broken_pipe_signal() {
    sigset_t signals;
    sigemptyset(&signals);
    sigaddset(&signals, SIGPIPE);
    pthread_sigmask(SIG_BLOCK, &signals, nullptr);
}

} // namespace

std::string received_request::target() const {
    const std::size_t begin = head.find(' ') + 1;
    return head.substr(begin, head.find(' ', begin) - begin);
}

std::string received_request::field(const std::string& name) const {
    const std::size_t line = head.find("\r\n" + name + ": ");
    if (line == head.npos) return {};
    const std::size_t begin = line + name.size() + 4;
    return head.substr(begin, head.find('\r', begin) - begin);
}

scripted_answer scripted_answer::with_body_of(std::size_t length, ending how) const {
    return {bytes.substr(0, bytes.find(head_end) + head_end.size() + length), how};
}

scripted_answer status_answer(int status, const std::string& fields, std::string_view body) {
    return {"HTTP/1.1 " + std::to_string(status) + " Scripted\r\nContent-Length: " +
            std::to_string(body.size()) + "\r\n" + fields + "\r\n" + std::string(body)};
}

scripted_answer part_answer(std::string_view file, std::size_t first, std::size_t end,
                            const std::string& fields) {
    return status_answer(206,
                         "Content-Range: bytes " + std::to_string(first) + '-' + std::to_string(end - 1) +
                             '/' + std::to_string(file.size()) + "\r\n" + fields,
                         file.substr(first, end - first));
}

scripted_answer range_answer(std::string_view file, const received_request& request,
                             const std::string& fields) {
    std::size_t first = 0;
    std::size_t last = file.size();
    std::sscanf(request.field("Range").c_str(), "bytes=%zu-%zu", &first, &last);
    if (first >= file.size())
        return status_answer(416, "Content-Range: bytes */" + std::to_string(file.size()) + "\r\n");
    return part_answer(file, first, std::min(last + 1, file.size()), fields);
}

scripted_answer chunked_answer(std::string_view file, std::size_t chunk_size) {
    std::ostringstream bytes;
    bytes << "HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n" << std::hex;
    for (std::size_t at = 0; at < file.size(); at += chunk_size) {
        const std::string_view chunk = file.substr(at, chunk_size);
        bytes << chunk.size() << "\r\n" << chunk << "\r\n";
    }
    return {bytes.str() + "0\r\n\r\n"};
}

scripted_answer lengthless_answer(std::string_view file, scripted_answer::ending how) {
    return {"HTTP/1.1 200 OK\r\nConnection: close\r\n\r\n" + std::string(file), how};
}

scripted_http_server::scripted_http_server(script answer, const std::string& certificate)
    : script_(std::move(answer)) {
    if (!certificate.empty()) {
        tls_.reset(SSL_CTX_new(TLS_server_method()), SSL_CTX_free);
        EXPECT_TRUE(SSL_CTX_use_certificate_file(tls_.get(), certificate.c_str(), SSL_FILETYPE_PEM));
        EXPECT_TRUE(SSL_CTX_use_PrivateKey_file(tls_.get(), certificate.c_str(), SSL_FILETYPE_PEM));
    }
    acceptor_ = std::jthread([this] { accept_connections(); });
}

scripted_http_server::~scripted_http_server() {
    ::shutdown(listener_.get(), SHUT_RDWR);
    acceptor_.join();
    {
        const std::scoped_lock guard(lock_);
        for (const connection& each : connections_) ::shutdown(each.socket.get(), SHUT_RDWR);
    }
    for (connection& each : connections_) each.thread.join();
}

std::string scripted_http_server::url(const std::string& path) const {
    return (tls_ ? "https://127.0.0.1:" : "http://127.0.0.1:") + std::to_string(port()) + path;
}

std::vector<received_request> scripted_http_server::requests() const {
    const std::scoped_lock guard(lock_);
    return requests_;
}

std::size_t scripted_http_server::connection_count() const {
    const std::scoped_lock guard(lock_);
    return connections_.size();
}

void scripted_http_server::accept_connections() {
    block_broken_pipe_signal();
    for (;;) {
        // A program that the test starts must not inherit the connection and keep it open.
        framework::plain_socket socket(::accept4(listener_.get(), nullptr, nullptr, SOCK_CLOEXEC));
        if (socket.get() == -1 && (errno == EINTR || errno == ECONNABORTED)) continue;
        if (socket.get() == -1) return;
        const std::scoped_lock guard(lock_);
        connection& accepted = connections_.emplace_back(std::move(socket));
        accepted.thread =
            std::jthread([this, &accepted, number = connections_.size() - 1] { serve(accepted, number); });
    }
}

void scripted_http_server::serve(connection& accepted, std::size_t number) {
    server_stream stream(accepted.socket.get(), tls_.get());
    scripted_answer::ending ending = scripted_answer::keep;
    for (std::string head; ending == scripted_answer::keep && !(head = stream.read_head()).empty();) {
        const scripted_answer given = answer(head, number);
        stream.write(given.bytes);
        ending = given.then;
    }
    if (ending == scripted_answer::close) stream.send_closing_alert();
    const std::scoped_lock guard(lock_);
    if (ending == scripted_answer::reset) accepted.socket.reset();
    accepted.socket = framework::plain_socket();
}

scripted_answer scripted_http_server::answer(std::string head, std::size_t connection_number) {
    const std::scoped_lock one_at_a_time(script_lock_);
    std::unique_lock guard(lock_);
    const received_request request{std::move(head), requests_.size(), connection_number};
    requests_.push_back(request);
    guard.unlock();
    return script_(request);
}
