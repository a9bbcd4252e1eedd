// The command handlers against a server that the test plays byte by byte.
#include "sync_engine/session/commands/packets.h"
#include "sync_engine/session/handlers/handler_rig.h"

#include <syslog.h>

namespace halvesta {
namespace {

using namespace std::string_literals;
using enum plugin_support::proxy_types;
using framework::plain_socket;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing::Pair;

// Plays the proxy's side of a SOCKS5 handshake up to the point where the connection carries the
// client's own data. Each step must read exactly what the client sends, or the rest would turn up
// at the start of the request that is read next.
void grant_socks_request(const plain_socket& connection) {
    // The second byte of the greeting is the number of methods that follow. After "\5\1", for
    // example, one more byte is read.
    connection.receive(connection.receive(2).at(1)); // the methods
    // Chooses the method without a login, so the client has no reason to send a name and password.
    // The suffix s keeps the zero byte in the string.
    connection.send("\5\0"s);
    // 4 bytes of header, 4 of an IPv4 address and 2 of the port. A target given by host name would
    // have another length.
    connection.receive(10); // the target
    connection.send("\5\0\0\1\0\0\0\0\0\0"s);
}

class command_handlers : public testing::Test {
protected:
    // Runs the action, and accepts the connection that it makes.
    plain_socket connection_of(const std::function<void()>& action) {
        // The accept may follow later, since the system completes a connection to a listening
        // socket without it.
        rig_.run(action);
        return server_.accept();
    }
    // Returns the connection of an authcode command, which has been read.
    plain_socket ask_for_authcode() {
        plain_socket connection = connection_of([&] { rig_.authcode->send("session"); });
        // A bare packet has no head that tells its length, so its 39 + 8 + 16 = 63 bytes are
        // counted out. They must all be read, because closing a socket with unread data resets the
        // connection and could cost the client the reply.
        this_client.wrap_with_http ? void(read_request(connection)) : void(connection.receive(39 + 8 + 16));
        return connection;
    }
    std::string next() { return rig_.outcomes.next(); }
    // Set inside the frame, where the callbacks read it without a lock.
    void in_next_callback(std::function<void()> action) {
        rig_.run([&] { rig_.outcomes.in_next_callback = action; });
    }
    std::string port_text() const { return std::to_string(server_.port()); }

    // Declared before the rig, which needs its port, and so closed after the rig is gone.
    const framework::plain_listener server_;
    handler_rig rig_{server_.port()};
    // The \4 is the length of the text "code", which the recorder then puts into its line.
    const std::string authcode_response_ = encode_answer(104, "\0\0\0\0\0\4code"s);
    const std::string commit_response_ = encode_answer(107, std::string(26, '\0'));
};

TEST_F(command_handlers, wrap_a_command_for_the_server_or_for_an_http_proxy) {
    const auto head = [&] {
        // The accepted connection is a temporary and closes at the end of this statement. That
        // makes the ping fail, and leaves the handler free for the next call of head().
        const std::string read = read_request(connection_of([&] { rig_.ping->send("s", 0); })).head;
        EXPECT_EQ(next(), "ping failed");
        return read;
    };
    const std::string host = "Host: 127.0.0.1:" + port_text() + "\r\n";
    const std::string content =
        "Content-type: application/octet-stream\r\nCookie: protocoltype=0;type=1\r\nContent-Length: 63\r\n";
    EXPECT_EQ(head(), "POST / HTTP/1.1\r\n" + host + content + "Connection: Keep-Alive\r\n\r\n");
    // Through an HTTP proxy the request line names the whole URL, the login is added, and
    // Proxy-Connection takes the place of Connection.
    rig_.proxy.apply({HTTP_PROXY, "127.0.0.1", server_.port(), "me", "pw"}, 0);
    EXPECT_EQ(head(), "POST http://127.0.0.1:" + port_text() + "/ HTTP/1.1\r\n" + host +
                          "Proxy-Authorization: Basic bWU6cHc=\r\n" + content +
                          "Proxy-Connection: Keep-Alive\r\n\r\n");
}

TEST_F(command_handlers, keep_the_password_of_a_socks_proxy_from_the_server) {
    rig_.proxy.apply({SOCKS5_PROXY, "127.0.0.1", server_.port(), "me", "pw"}, 0);
    const plain_socket connection = connection_of([&] { rig_.authcode->send("session"); });
    grant_socks_request(connection);
    // Behind a SOCKS proxy the request goes to the server itself, so it has the plain form, and no
    // field that begins with Proxy may be in it.
    EXPECT_THAT(read_request(connection).head, AllOf(HasSubstr("POST / "), Not(HasSubstr("Proxy"))));
    connection.send(http_ok(authcode_response_));
    EXPECT_EQ(next(), "authcode code");
}

TEST_F(command_handlers, assemble_a_reply_split_at_any_byte_and_fail_if_it_ends_there) {
    for (const bool is_wrapped : {true, false}) {
        this_client.wrap_with_http = is_wrapped;
        const std::string reply = is_wrapped ? http_ok(authcode_response_) : authcode_response_;
        // Runs from 1 to size - 1, so that neither part is empty.
        for (std::size_t split = 1; split < reply.size(); ++split) {
            const plain_socket connection = ask_for_authcode();
            const int on = 1;
            // Otherwise the second part could be held back until the first has been acknowledged.
            setsockopt(connection.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
            connection.send(reply.substr(0, split));
            for (int turn = 0; turn < 3; ++turn) rig_.run([] {}); // lets the frame read
            connection.send(reply.substr(split));
            ASSERT_EQ(next(), "authcode code") << split;
            EXPECT_EQ(connection.receive(1), "") << "the connection stays open";

            // The temporary closes right after the first part, so the reply ends in the middle.
            // The handler must report this at once as 141, not wait for its timeout, which is 142.
            ask_for_authcode().send(reply.substr(0, split));
            ASSERT_EQ(next(), "authcode failed 141") << split;
        }
    }
}

// A reply without a complete body counts as 32305, whether its head breaks off or promises
// 300000000 bytes that never come. A complete HTTP reply that holds the answer to another command,
// 104 where getstring gets 101, counts as 32306.
TEST_F(command_handlers, count_a_failed_getstring_by_how_far_it_came) {
    const struct {
        std::string reply;
        const char* counter;
    } cases[] = {
        {"HTTP/1.1 200", "32305"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 300000000\r\n\r\n", "32305"},
        {http_ok(authcode_response_), "32306"},
    };
    for (const auto& [reply, counter] : cases) {
        {
            // Closed at the end of this block, before next() waits, since the first two replies
            // fail only once it is clear that no more will come.
            const plain_socket connection = connection_of([&] { rig_.getstring->send("anna", rig_.digest); });
            read_request(connection);
            connection.send(reply);
        }
        EXPECT_EQ(next(), "getstring failed 2");
        // Takes the counters out, so that each case starts from none.
        EXPECT_THAT(std::exchange(event_counters, {}), ElementsAre(Pair(counter, 1)));
    }
}

TEST(command_handler, counts_a_getstring_that_gets_no_connection) {
    const framework::reserved_port closed;
    handler_rig rig(closed.port(), {{"halvesta/halvesta_web_server", ""}}); // the probe fails
    EXPECT_EQ(rig.outcome_of([&] { rig.getstring->send("anna", rig.digest); }), "getstring failed 2");

    // Never accepts. The system still completes the connection, so the handler waits for a SOCKS
    // answer until its 10 seconds are over.
    const framework::plain_listener silent_proxy;
    rig.proxy.apply({SOCKS5_PROXY, "127.0.0.1", silent_proxy.port()}, 0);
    rig.run([&] { rig.getstring->send("anna", rig.digest); });
    rig.skip(10'000);
    EXPECT_EQ(rig.outcomes.next(), "getstring failed 5");
    EXPECT_THAT(event_counters, ElementsAre(Pair("32303", 1), Pair("32308", 1)));
}

TEST(command_handler, gives_an_update_and_a_commit_minutes_where_sockets_have_no_timeout) {
    const framework::plain_listener silent;
    handler_rig rig(silent.port(), {{"system/force_win98", "1"}});
    // Checks the limit from both sides. For 180'000 it skips 120'000, finds the handler still
    // busy, then skips the last 60'000 and expects the end. The connection stays open until the
    // outcome is there, so only the time can have ended the command.
    const auto outcome_after = [&](std::uint32_t time, const command_handler& handler) {
        const plain_socket connection = silent.accept();
        read_request(connection);
        rig.skip(time - 60'000);
        rig.run([&] { EXPECT_TRUE(handler.is_busy()); });
        rig.skip(60'000);
        return rig.outcomes.next();
    };
    rig.run([&] { rig.update->send("s", 0); });
    EXPECT_EQ(outcome_after(180'000, *rig.update), "update timed out");
    rig.run([&] { rig.commit_folder("a"); });
    EXPECT_EQ(outcome_after(300'000, *rig.commit), "commit a timed out");
    EXPECT_THAT(event_counters, ElementsAre(Pair("32603", 1), Pair("32703", 1)));
}

// Each command has its own limit, outcome and counter. The update is the exception, as its end
// comes from the socket after 90 seconds and reads "failed", not "timed out".
TEST_F(command_handlers, give_up_on_a_silent_server_and_ignore_a_second_start_meanwhile) {
    const struct {
        std::function<void()> send;
        std::uint32_t time;
        const char *outcome, *counter;
    } cases[] = {
        {[&] { rig_.getstring->send("anna", rig_.digest); }, 10'000, "getstring failed 5", "32309"},
        {[&] { rig_.login->send("token"); }, 10'000, "login failed 5", "32403"},
        {[&] { rig_.authcode->send("s"); }, 15'000, "authcode failed 142", "32803"},
        {[&] { rig_.ping->send("s", 0); }, 15'000, "ping timed out", "32503"},
        {[&] { rig_.update->send("s", 0); }, 90'000, "update failed", "32602"}, // the socket's timeout
    };
    for (const auto& each : cases) {
        const plain_socket connection = connection_of(each.send);
        read_request(connection);
        // The second start while the first is under way must change nothing: one outcome and a
        // counter of 1 are expected below.
        rig_.run(each.send);
        for (int turn = 0; turn < 3; ++turn) rig_.run([] {}); // lets the frame start to read
        rig_.skip(each.time);
        EXPECT_EQ(next(), each.outcome);
        // An empty read means that the handler has closed its side after giving up.
        EXPECT_EQ(connection.receive(1), "");
        EXPECT_THAT(std::exchange(event_counters, {}), ElementsAre(Pair(each.counter, 1)));
    }
}

// Of six replies, the first two give a line each, the next two repeat known reasons and are
// silent, the success clears what is remembered, and the last is logged again. That makes three
// lines.
TEST_F(command_handlers, log_each_reason_once_until_a_command_succeeds) {
    const std::string refused = "HTTP/1.1 407 Who are you\r\n\r\n", garbled = http_ok("garbled");
    // LOG_PERROR copies the log to stderr, where the test can capture it.
    openlog("log", LOG_PERROR, LOG_USER);
    testing::internal::CaptureStderr();
    for (const std::string& reply :
         {refused, garbled, refused, garbled, http_ok(authcode_response_), refused}) {
        ask_for_authcode().send(reply);
        // Waits for the outcome, because a start while the handler is still busy would be ignored.
        next();
    }
    const std::string lines = testing::internal::GetCapturedStderr();
    openlog(nullptr, 0, LOG_USER);
    EXPECT_EQ(lines, "log: the authcode command has failed: the reply is not usable (HTTP status 407)\n"
                     "log: the authcode command has failed: the reply is not usable\n"
                     "log: the authcode command has failed: the reply is not usable (HTTP status 407)\n");
}

// Each change to the handler is made from inside its own callback, after a success and after a
// failure. The recorder reads the response only after the action has run, so a response that died
// with its handler would be noticed.
TEST_F(command_handlers, let_a_callback_restart_reset_or_destroy_its_handler) {
    for (const std::string& reply : {http_ok(authcode_response_), "\r\n\r\n"s}) {
        const std::string outcome = reply.size() > 4 ? "authcode code" : "authcode failed 141";
        const auto answer = [&](const plain_socket& connection) {
            connection.send(reply);
            EXPECT_EQ(next(), outcome);
        };
        in_next_callback([&] { rig_.authcode->send("again"); });
        answer(ask_for_authcode());
        // The connection of the request that the callback has started. Finishing the old request
        // must not stop it.
        const plain_socket second = server_.accept();
        read_request(second);
        rig_.skip(15'000); // the new request has kept its timer
        EXPECT_EQ(next(), "authcode failed 142");

        in_next_callback([&] { rig_.authcode->reset(); });
        answer(ask_for_authcode());
        // Replaces the handler while its own method is still running. The next request goes to the
        // new one.
        in_next_callback([&] { rig_.authcode.emplace(rig_.proxy, rig_.outcomes); });
        answer(ask_for_authcode());
    }
    // The same from a timer: the callback comes from the timeout, and the handler is gone when it
    // returns.
    in_next_callback([&] { rig_.destroy(rig_.authcode); });
    const plain_socket silent = ask_for_authcode();
    rig_.skip(15'000);
    EXPECT_EQ(next(), "authcode failed 142");
}

TEST_F(command_handlers, may_be_restarted_or_destroyed_by_a_failure_inside_send) {
    const plain_socket connection = connection_of([&] {
        // Runs while the outer send() is still on the stack, and makes the handler usable again
        // before it sends once more.
        rig_.outcomes.in_next_callback = [&] {
            this_client.peer_id = "PEER-ID-16-CHARS";
            rig_.getstring->send("anna", rig_.digest);
        };
        this_client.peer_id = ""; // so that nothing can be encoded
        rig_.getstring->send("anna", rig_.digest);
        // The failure is recorded before send() returns, not posted for later.
        EXPECT_FALSE(rig_.outcomes.is_empty());
    });
    EXPECT_EQ(next(), "getstring failed 2");
    read_request(connection);
    // The answer carries the result 1, which becomes the last number of the line.
    connection.send(http_ok(encode_answer(101, "\0\1"s)));
    EXPECT_EQ(next(), "getstring failed 6 1");

    rig_.run([&] {
        this_client.peer_id = "";
        rig_.outcomes.in_next_callback = [&] { rig_.destroy(rig_.getstring); };
        rig_.getstring->send("anna", rig_.digest);
        // The first action has already been used up inside the send() above, so this one meets the
        // failure of the commit.
        rig_.outcomes.in_next_callback = [&] { rig_.destroy(rig_.commit); };
        rig_.commit_folder("a");
    });
    EXPECT_EQ(next(), "getstring failed 2");
    EXPECT_EQ(next(), "commit a failed");
}

TEST(command_handler, fails_at_once_if_the_device_refuses_to_connect) {
    handler_rig rig(1, {{"halvesta/halvesta_conn_server", ""}});
    rig.run([&] {
        rig.outcomes.in_next_callback = [&] { rig.destroy(rig.ping); };
        rig.ping->send("s", 0);
        // The handler is gone as soon as send() has returned, so send() must not touch its members
        // after the callback.
        EXPECT_FALSE(rig.ping);
    });
    EXPECT_EQ(rig.outcomes.next(), "ping failed");
}

TEST_F(command_handlers, send_queued_commits_over_one_connection_and_close_it_when_idle) {
    // Runs in the callback for "a", when "b" is already queued, so "c" comes last.
    in_next_callback([&] { rig_.commit_folder("c"); });
    const plain_socket connection = connection_of([&] {
        rig_.commit_folder("a");
        rig_.commit_folder("b");
    });
    for (const char* name : {"a", "b", "c"}) {
        read_request(connection);
        // A commit counts as pending until its answer has come, also when its request is already
        // sent.
        rig_.run([&] { EXPECT_TRUE(rig_.commit->is_pending(name)); });
        // Longer than the 5 seconds after which an idle connection is closed. A timer that ran
        // during a command would cut it off here.
        rig_.skip(6'000); // no idle timer runs meanwhile
        connection.send(http_ok(commit_response_));
        EXPECT_EQ(next(), "commit ok");
    }
    rig_.skip(5'000);
    EXPECT_EQ(connection.receive(1), "");
}

TEST_F(command_handlers, stop_the_idle_time_when_another_commit_comes) {
    // The temporary closes after the read, so "a" fails and the handler is left with nothing to
    // do.
    read_request(connection_of([&] { rig_.commit_folder("a"); }));
    EXPECT_EQ(next(), "commit a failed");
    const plain_socket connection = connection_of([&] { rig_.commit_folder("b"); });
    read_request(connection);
    // 6 seconds exceed the idle time of 5, so a timer left over from "a" would close the
    // connection under "b".
    rig_.skip(6'000);
    rig_.run([] {});
    connection.send(http_ok(commit_response_));
    EXPECT_EQ(next(), "commit ok");
}

TEST_F(command_handlers, connect_anew_when_the_kept_connection_was_closed_meanwhile) {
    for (const std::int32_t type : {NO_PROXY, SOCKS5_PROXY, HTTP_PROXY}) {
        rig_.proxy.apply({type, "127.0.0.1", server_.port()}, 0);
        plain_socket connection;
        for (const char* name : {"a", "b"}) {
            rig_.run([&] { rig_.commit_folder(name); });
            // In the first round there is no connection yet, and the empty socket reads as
            // nothing. Later a byte here would mean that the commit was written to the connection
            // that had ended.
            ASSERT_EQ(connection.receive(1), "") << "the commit goes over the old connection";
            connection = server_.accept();
            // Each new connection through the proxy needs its own handshake.
            if (type == SOCKS5_PROXY) grant_socks_request(connection);
            read_request(connection);
            connection.send(http_ok(commit_response_));
            EXPECT_EQ(next(), "commit ok");
            // Must return only when the end has reached the client. Otherwise the next commit
            // could still find the old connection open.
            end_stream(connection);
        }
    }
}

TEST_F(command_handlers, leave_a_connection_that_the_server_is_about_to_close) {
    const plain_socket first = connection_of([&] {
        rig_.commit_folder("a");
        rig_.commit_folder("b");
    });
    read_request(first);
    // The server announces the end but does not close. The handler has to close its side itself
    // and take the queued "b" to a new connection.
    first.send(http_ok(commit_response_, "Connection: close\r\n"));
    EXPECT_EQ(next(), "commit ok");
    ASSERT_EQ(first.receive(1), "");
    const plain_socket second = server_.accept();
    read_request(second);
    second.send(http_ok(commit_response_));
    EXPECT_EQ(next(), "commit ok");
}

TEST_F(command_handlers, drop_queued_commits_when_a_callback_resets_or_destroys_their_handler) {
    // The order matters: a reset handler can serve the next round, a destroyed one cannot.
    const std::function<void()> endings[] = {[&] { rig_.commit->reset(); },
                                             [&] { rig_.destroy(rig_.commit); }};
    for (const auto& ending : endings) {
        in_next_callback(ending);
        const plain_socket connection = connection_of([&] {
            rig_.commit_folder("a");
            rig_.commit_folder("b");
        });
        read_request(connection);
        connection.send(http_ok(commit_response_));
        EXPECT_EQ(next(), "commit ok");
        // Empty also means that "b" was not sent.
        EXPECT_EQ(connection.receive(1), "");
    }
}

TEST_F(command_handlers, leave_an_open_connection_when_the_proxy_changes) {
    const plain_socket direct = connection_of([&] {
        rig_.commit_folder("a");
        rig_.commit_folder("b");
    });
    read_request(direct);
    const framework::plain_listener proxy;
    // "a" is under way on the direct connection and ends there. "b" must go to the proxy, as its
    // head now holds the proxy's password.
    rig_.proxy.apply({HTTP_PROXY, "127.0.0.1", proxy.port(), "me", "pw"}, 0);
    direct.send(http_ok(commit_response_));
    EXPECT_EQ(next(), "commit ok");
    EXPECT_EQ(direct.receive(1), "") << "the server is sent the proxy's password";
    // The temporary closes after the read, hence the failure of "b" below.
    EXPECT_THAT(read_request(proxy.accept()).head, HasSubstr("Proxy-Authorization"));
    EXPECT_EQ(next(), "commit b failed");
}

TEST_F(command_handlers, probe_whether_a_server_accepts_connections) {
    const framework::reserved_port closed;
    std::optional<connect_tester> probe;
    // start() does not wait for the result, so the state is asked for inside the frame until it
    // has left connecting.
    const auto state_after_probing = [&](std::uint16_t port) {
        rig_.run([&] { probe->start("127.0.0.1", port); });
        auto state = connect_tester::states::connecting;
        while (state == connect_tester::states::connecting) rig_.run([&] { state = probe->state(); });
        return state;
    };
    rig_.run([&] { probe.emplace(); });
    EXPECT_EQ(state_after_probing(closed.port()), connect_tester::states::failed);
    EXPECT_EQ(state_after_probing(server_.port()), connect_tester::states::connected);
    // A probe that has failed can be started again, but one that has connected keeps its state,
    // even for a port that is closed.
    EXPECT_EQ(state_after_probing(closed.port()), connect_tester::states::connected); // left alone
    rig_.run([&] { probe.reset(); });
    // The probe's connection has waited unaccepted since then. It ends without a byte, so the
    // probe sends nothing.
    EXPECT_EQ(server_.accept().receive(1), "");
}

} // namespace
} // namespace halvesta
