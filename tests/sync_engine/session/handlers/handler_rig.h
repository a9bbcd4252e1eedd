// What the tests of command handlers and web requests run on.
#pragma once

#include "framework/loaded_frame.h"
#include "framework/plain_peer.h"
#include "platform/text/text.h"
#include "platform/threads/clock.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/host_access/setting.h"
#include "sync_engine/session/handlers/commit_handler.h"
#include "sync_engine/session/handlers/login_handlers.h"
#include "sync_engine/session/handlers/stat_counters.h"
#include "sync_engine/session/handlers/update_handlers.h"
#include "sync_engine/session/web/account_requests.h"
#include "sync_engine/session/web/get_download_error.h"
#include "sync_engine/state/preferences/ini_file.h"

#include <condition_variable>
#include <deque>
#include <netinet/tcp.h>
#include <thread>

namespace halvesta {

// Turns every callback into a line such as "ping ok" or "login failed 6 10211".
class outcome_recorder final : public login_listener,
                               public authcode_listener,
                               public ping_listener,
                               public update_listener,
                               public commit_listener,
                               public register_listener,
                               public activation_listener,
                               public download_error_listener {
public:
    // Waits for the next line.
    std::string next() {
        std::unique_lock guard(lock_);
        // The condition also covers a line that was recorded before the wait began. The wait has
        // no limit, so a callback that does not come leaves the test hanging.
        changed_.wait(guard, [&] { return !lines_.empty(); });
        std::string line = std::move(lines_.front());
        lines_.pop_front();
        return line;
    }
    bool is_empty() {
        const std::lock_guard guard(lock_);
        return lines_.empty();
    }

    std::function<void()> in_next_callback; // runs once, before the callback reads its arguments
    // The last answers, kept for the steps that build on them. They are stored before their line
    // is queued, so a test may read them once next() has returned that line.
    std::string token;
    std::uint64_t user_id = 0;
    login_answer session;

private:
    static std::string text(command_failure failure) {
        return failure == command_failure::server_error ? "refused"
               : failure == command_failure::timed_out  ? "timed out"
                                                        : "failed";
    }
    // Takes the codes of every other type, as numbers: 5 gives "failed 5". For a command_failure
    // the overload above is the better match.
    static std::string text(auto code) { return "failed " + std::to_string(static_cast<int>(code)); }
    // The response is null if none could be read, and then nothing is added. With a result of 1,
    // "getstring failed 6" becomes "getstring failed 6 1".
    static std::string result(const auto* response) {
        return response ? ' ' + std::to_string(response->result) : "";
    }

    // The action runs before the lock is taken, because it may start a command that fails at once
    // and so enters this method again, which would deadlock on the mutex. Such an inner outcome is
    // queued first. The line is made last, so that it reads the response after the action may have
    // destroyed the handler.
    void record(const std::function<std::string()>& make_line) {
        // Cleared before it runs, so that the action itself may set the next one.
        if (const auto action = std::exchange(in_next_callback, nullptr)) action();
        const std::lock_guard guard(lock_);
        lines_.push_back(make_line());
        changed_.notify_one();
    }

    void on_getstring_ok(const getstring_answer& response) override {
        // The comma operators store the answer first. Only the last operand becomes the line.
        record([&] { return token = response.token, user_id = response.user_id, "getstring ok"; });
    }
    void on_getstring_failed(sync_result code, const getstring_answer* response) override {
        record([&] { return "getstring " + text(code) + result(response); });
    }
    void on_login_ok(const login_answer& response) override {
        record([&] { return session = response, "login ok"; });
    }
    void on_login_failed(sync_result code, const login_answer* response) override {
        record([&] { return "login " + text(code) + result(response); });
    }
    void on_authcode_ok(const authcode_answer& response) override {
        record([&] { return "authcode " + response.code; });
    }
    void on_authcode_result(auth_result code, const authcode_answer* response) override {
        record([&] { return "authcode " + text(code) + result(response); });
    }
    void on_ping_ok(const ping_answer&) override {
        record([] { return "ping ok"; });
    }
    void on_ping_failed(command_failure failure, const ping_answer* response) override {
        record([&] { return "ping " + text(failure) + result(response); });
    }
    void on_update_ok(const update_answer& response) override {
        record([&] { return "update of " + std::to_string(response.changes.size()); });
    }
    void on_update_failed(command_failure failure, const update_answer* response) override {
        record([&] { return "update " + text(failure) + result(response); });
    }
    void on_commit_ok(const commit_answer& response) override {
        // An answer that lists files is named after the first one's action_id, one without files
        // gives "commit ok".
        record([&] { return "commit " + (response.files.empty() ? "ok" : response.files[0].action_id); });
    }
    void on_commit_failed(command_failure failure, const commit_answer* response,
                          const commit_request& commit) override {
        // Names the commit by its first record. A commit without records would make at() throw.
        record([&] {
            return "commit " + commit.records.at(0).action_id + ' ' + text(failure) + result(response);
        });
    }
    void on_register_ok(const std::string& user_name) override {
        record([&] { return "registered " + user_name; });
    }
    void on_register_result(register_result code) override {
        record([&] { return "register " + text(code); });
    }
    void on_activation_done() override {
        record([] { return "activated"; });
    }
    void on_activation_failed(activation_failure reason) override {
        record([&] { return "activation " + text(reason); });
    }
    void on_download_error(get_download_error& request, download_error_status status) override {
        // Unlike in the other callbacks, the line is made before the action runs, so the action
        // may destroy the request.
        const std::string line = request.get_query().key + ' ' + std::to_string(static_cast<int>(status)) +
                                 ' ' + std::to_string(request.result());
        record([&] { return line; });
    }

    // Guards the queue. in_next_callback is read outside it, and so has to be set inside the
    // frame.
    std::mutex lock_;
    std::condition_variable changed_;
    std::deque<std::string> lines_;
};

// A frame with one handler of each kind, whose servers are all at one port of 127.0.0.1.
class handler_rig {
public:
    static inline const std::string digest = "0123456789abcdef";
    // The bytes of digest in hexadecimal: "0" is 30 and "f" is 66, so 16 characters become 32
    // digits.
    static inline const std::string digest_text = "30313233343536373839616263646566";

    // The globals that the handlers work with are set first, then the handlers are made inside the
    // frame. The counters are emptied as well, since an earlier test may have left some.
    explicit handler_rig(std::uint16_t port, setting_values settings = {})
        : server{"127.0.0.1", port}, frame_(settings) {
        this_client = {"PEER-ID-16-CHARS"};
        set_session_key(digest);
        event_counters.clear();
        // insert() leaves existing keys alone, so a setting that the test has passed wins over
        // these defaults.
        settings.insert({{"halvesta/halvesta_conn_server", server.host},
                         {"halvesta/halvesta_web_server", server.host},
                         {"halvesta/port", std::to_string(port)}});
        plugin_support::create_setting(make_settings(settings).get());
        plugin_support::module_frame = frame_.frame.get();
        run([&] {
            // Comes before the handlers, because context() hands its plain pointer to the last
            // three.
            frame_.frame->CreateSpeedLimit(upload_limiter.out());
            getstring.emplace(proxy, outcomes);
            login.emplace(proxy, outcomes);
            authcode.emplace(proxy, outcomes);
            ping.emplace(proxy, outcomes);
            update.emplace(proxy, outcomes);
            commit.emplace(proxy, outcomes);
            registration.emplace(server, context(), outcomes);
            activation.emplace(server, context(), outcomes);
            download_error.emplace(server, context(), outcomes);
        });
    }
    // Undoes the constructor in reverse: handlers, limiter, frame, then the globals, which would
    // otherwise reach into the next test.
    ~handler_rig() {
        run([&] {
            destroy(getstring, login, authcode, ping, update, commit, registration, activation,
                    download_error);
            // Only now, as the contexts of the web requests hold it without owning it.
            upload_limiter = nullptr;
        });
        frame_.stop();
        // Each test must have fetched all its outcomes. The text after << is evaluated only if the
        // check fails, when a line is there, so next() does not block.
        EXPECT_TRUE(outcomes.is_empty()) << outcomes.next();
        plugin_support::module_frame = nullptr;
        plugin_support::destroy_setting();
        this_client = {};
    }

    // Valid only as long as the rig's limiter and proxy, which it refers to.
    http_context context() const { return {proxy, upload_limiter.get()}; }

    void run(const std::function<void()>& action) { frame_.run(action); }
    // Runs the action and returns the next outcome.
    std::string outcome_of(const std::function<void()>& action) {
        run(action);
        return outcomes.next();
    }
    // Moves the clock on, so that timers fall due without a wait.
    void skip(std::uint32_t milliseconds) {
        run([&] { platform::set_tick64(platform::tick64() + milliseconds); });
    }

    // Registers an account and logs in. Returns the outcome of the last step that was reached.
    std::string register_and_log_in(const std::string& name) {
        // Each step runs only if the one before gave the expected line. If getstring fails, for
        // example, "getstring failed 2" is returned and no login is tried.
        std::string outcome = outcome_of([&] { registration->start(name, digest_text); });
        if (outcome == "registered " + name) outcome = outcome_of([&] { getstring->send(name, digest); });
        if (outcome == "getstring ok") outcome = outcome_of([&] { login->send(outcomes.token); });
        return outcome;
    }

    // Commits a new folder, whose name is also the action's id.
    void commit_folder(const std::string& name) {
        // The name "a" gives the path "/a" and the action_id "a", by which a failure is reported
        // as "commit a failed".
        const commit_record folder{.action_id = name,
                                   .action = entry_changed,
                                   .is_folder = true,
                                   .path = platform::to_utf16('/' + name)};
        // The session is the one of the last login, or a default one if there was none.
        commit->send({outcomes.session.session_id, "computer", 0, {folder}});
    }

    const server_address server;
    ini_file account_settings;
    // Refers to the settings declared above it, so the two must stay in this order.
    proxy_settings proxy{account_settings};
    com_ptr<ISpeedLimit> upload_limiter;
    outcome_recorder outcomes;

    // In storage of their own, so that the sanitizers see a use after their destruction.
    template <class T>
    struct slot : std::unique_ptr<T> {
        // The arguments are passed on as lvalues, so that a handler can bind to the rig's own
        // proxy and outcomes. reset() gets the new object before the old one is deleted, which
        // lets a callback replace its own handler.
        void emplace(auto&&... arguments) { this->reset(new T(arguments...)); }
    };
    slot<cmd_halvesta_getstring_handler> getstring;
    slot<cmd_halvesta_login_handler> login;
    slot<cmd_halvesta_authcode_handler> authcode;
    slot<cmd_halvesta_ping_handler> ping;
    slot<cmd_halvesta_update_handler> update;
    slot<cmd_halvesta_commit_handler> commit;
    slot<register_handler> registration;
    slot<activation_handler> activation;
    slot<get_download_error> download_error;

    // Resets from left to right. A slot that is already empty is left as it is, so the destructor
    // may follow a test that has destroyed some handlers itself.
    static void destroy(auto&... handlers) { (handlers.reset(), ...); }

private:
    // Declared last, since its use ends first: the handlers are already destroyed when it goes.
    framework::loaded_frame frame_;
};

struct http_message {
    // With the empty line that ends it.
    std::string head;
    std::string body;
};

// Reads a request with its body. Both are empty if the connection has ended.
inline http_message read_request(const framework::plain_socket& connection) {
    http_message request;
    // Reads single bytes to stop exactly behind the head, so that the body stays in the socket for
    // the read below.
    while (!request.head.ends_with("\r\n\r\n")) {
        const std::string byte = connection.receive(1);
        // An end in the middle of the head drops what has been read so far.
        if (byte.empty()) return {};
        request.head += byte;
    }
    constexpr std::string_view field = "Content-Length: ";
    const std::size_t found = request.head.find(field);
    // stoul() stops at the line's end: "Content-Length: 63\r\n" gives 63. Without the field the
    // body counts as empty. The name is matched in just this spelling.
    const std::size_t length =
        found == std::string::npos ? 0 : std::stoul(request.head.substr(found + field.size()));
    if (length > 0) request.body = connection.receive(length);
    return request;
}

// Ends the stream, and returns when that has reached the client.
inline void end_stream(const framework::plain_socket& connection) {
    // Closes only the sending direction, so the test can still read what the client does next.
    ASSERT_EQ(shutdown(connection.get(), SHUT_WR), 0);
    tcp_info info{};
    socklen_t length = sizeof info;
    // The socket stays in FIN_WAIT1 until the other side has acknowledged the end. When it leaves
    // that state, the client's system knows that the stream is over.
    while (getsockopt(connection.get(), IPPROTO_TCP, TCP_INFO, &info, &length) == 0 &&
           info.tcpi_state == TCP_FIN_WAIT1)
        std::this_thread::yield();
}

// Each of the added fields has to bring its own line end, as in "Connection: close\r\n".
inline std::string http_ok(const std::string& body, const std::string& more_fields = {}) {
    return "HTTP/1.1 200 OK\r\n" + more_fields + "Content-Length: " + std::to_string(body.size()) +
           "\r\n\r\n" + body;
}

} // namespace halvesta
