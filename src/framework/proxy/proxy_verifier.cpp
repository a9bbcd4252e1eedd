/*
 * Tries a proxy by its type: a plain connect, a SOCKS login, or an HTTP request whose answer is
 * judged. start stores the callback and calls connect; completions of record_ arrive in
 * on_request_complete, which starts the next request or calls finish. As finish may destroy the
 * verifier, nothing touches the object after it.
 */
#include "framework/proxy/proxy_verifier.h"

#include "framework/proxy/http_proxy_probe.h"
#include "framework/proxy/socks_wrapper.h"

namespace framework {
namespace {

using plugin_support::proxy_info;

// Only opens a TCP connection.
class ftp_proxy_verifier final : public proxy_verifier {
public:
    ftp_proxy_verifier(singleton_instance& engine, const proxy_info& proxy)
        : proxy_verifier(engine, proxy, 0) {}

private:
    void on_request_complete(std::int32_t error) override {
        finish(error == 0 ? proxy_works : proxy_unreachable);
    }
};

// Connects and logs in, without a request.
class socks_proxy_verifier final : public proxy_verifier {
public:
    // The empty request makes the negotiation end once the proxy has accepted a method or the
    // login. device_ belongs to the base, so it exists before negotiator_ and outlives it: the
    // request is cancelled before the connection closes.
    socks_proxy_verifier(singleton_instance& engine, const proxy_info& proxy)
        : proxy_verifier(engine, proxy, 0),
          negotiator_(make_request<socks_wrapper>(engine.io_manager, device_, socks_negotiation(proxy, {}))) {
    }

private:
    void connect() override { negotiator_->start(*record_); }

    void on_request_complete(std::int32_t error) override {
        finish(error == 0 ? proxy_works : error == layer_proxy_refused ? proxy_refused : proxy_unreachable);
    }

    const request_ptr negotiator_;
};

// Sends one request and reads the header of the answer.
class http_proxy_verifier final : public proxy_verifier {
public:
    http_proxy_verifier(singleton_instance& engine, const proxy_info& proxy)
        : proxy_verifier(engine, proxy, max_probe_header), request_(make_probe_request(proxy)) {
        device_.set_receive_timeout(answer_timeout_ms);
    }

private:
    enum class step { connect, send, receive };

    static constexpr std::int32_t answer_timeout_ms = 30'000;

    void on_request_complete(std::int32_t error) override {
        // The same error means different things by step: before the connection stands the proxy is
        // unreachable, later the test has failed.
        if (error != 0) return finish(step_ == step::connect ? proxy_unreachable : proxy_test_failed);
        switch (step_) {
        case step::connect: return send();
        case step::send: return receive();
        case step::receive: return on_received();
        }
    }

    void send() {
        step_ = step::send;
        // The buffer was sized for the answer, and the request borrows it until the write is done.
        const std::size_t size = request_.copy(record_->buffer(), record_->buffer_size());
        if (!device_.write(*record_, size, 0)) finish(proxy_unreachable);
    }

    void receive() {
        step_ = step::receive;
        // Appends to what has arrived: after 3000 bytes it asks for up to 5192 more at offset
        // 3000. The room is never 0 here, because judge_probe_answer gives a result at 8192 bytes.
        if (!device_.read(*record_, max_probe_header - received_, received_)) finish(proxy_unreachable);
    }

    void on_received() {
        // The proxy closed the connection before its header was complete.
        if (record_->bytes == 0) return finish(proxy_test_failed);
        received_ += record_->bytes;
        if (const auto result = judge_probe_answer({record_->buffer(), received_})) return finish(*result);
        receive();
    }

    const std::string request_;
    step step_ = step::connect;
    std::uint32_t received_ = 0;
};

} // namespace

std::unique_ptr<proxy_verifier> proxy_verifier::create(singleton_instance& engine, const proxy_info& proxy) {
    switch (proxy.proxy_type) {
    case plugin_support::SOCKS5_PROXY: return std::make_unique<socks_proxy_verifier>(engine, proxy);
    case plugin_support::HTTP_PROXY: return std::make_unique<http_proxy_verifier>(engine, proxy);
    // Other types get no more than a connection attempt.
    default: return std::make_unique<ftp_proxy_verifier>(engine, proxy);
    }
}

proxy_verifier::proxy_verifier(singleton_instance& engine, const proxy_info& proxy, std::uint32_t buffer_size)
    : asyn_io_handler(engine.io_manager), proxy_(proxy), device_(engine),
      record_(create_operation(buffer_size)) {
    if (!record_) throw std::bad_alloc();
}

void proxy_verifier::start(result_callback on_result) {
    // Stored first, because a connect that fails at once already calls finish, which may destroy
    // the verifier before connect returns.
    on_result_ = std::move(on_result);
    connect();
}

void proxy_verifier::connect() {
    if (!device_.connect(proxy_.host, proxy_.port, *record_, 0)) finish(proxy_unreachable);
}

} // namespace framework
