/*
 * Checks the verdicts of VerifyProxy on a frame without a host. In most tests verify() makes the
 * blocking call on a thread of its own, the test's thread plays the proxy, and the future then
 * hands over the result. The frame's loop has to run for a call to reach a verdict, so the later
 * tests stop that loop, or set the shared cancel event, while calls are under way. The fixture's
 * subclasses repeat this with other frame settings or a faster clock.
 */
#include "framework/proxy/scripted_proxy.h"
#include "platform/threads/wait.h"
#include "plugin_support/url/proxy_info.h"
#include "support/fast_clock.h"

#include <future>

namespace framework {
namespace {

using namespace plugin_support;

std::string http_request(const std::string& authorization = {}) {
    return "GET http://www.norvek.example/ HTTP/1.1\r\n"
           "Accept: */*\r\n"
           "User-Agent: Mozilla/5.0 (compatible; MSIE 6.0; Windows NT 5.0)\r\n"
           "Host: www.norvek.example\r\n"
           "Referer: http://www.norvek.example/\r\n" +
           authorization + "Pragma: no-cache\r\nCache-Control: no-cache\r\nConnection: close\r\n\r\n";
}

class verify_proxy : public testing::Test {
protected:
    explicit verify_proxy(const setting_values& mode = {}, std::uint32_t clock_rate = 1)
        : clock(clock_rate), started(mode) {}

    HRESULT call(proxy_record& record, std::uint32_t& result) {
        return started.frame->VerifyProxy(&record, static_cast<std::intptr_t>(cancel.get()), &result);
    }
    // Runs a test on a thread of its own.
    std::future<std::uint32_t> verify(proxy_record record) {
        // The record is copied because the call takes it by non-const reference. The result that
        // the call may write into the record is therefore lost here; a test that needs it uses
        // call() directly.
        return std::async(std::launch::async, [this, record]() mutable {
            std::uint32_t result = 77;
            EXPECT_EQ(call(record, result), S_OK);
            return result;
        });
    }

    // Declared before the frame, so that it is in place when the frame starts and outlives it.
    const fast_clock clock;
    started_frame started;
    scripted_proxy proxy;
    // Manual-reset, and no test resets it. One set ends every call that is waiting on it.
    const platform::unique_handle cancel = platform::create_event(platform::reset::manual, true);
};

TEST_F(verify_proxy, checks_its_thread_and_the_record) {
    const proxy_record good = local_proxy(HTTP_PROXY, proxy.port());
    proxy_record record = good;
    std::uint32_t result = 77;
    // run() executes this on the frame thread, where the blocking call has to be refused.
    started.run([&] { EXPECT_EQ(call(record, result), E_ACCESSDENIED); });
    EXPECT_EQ(started.frame->VerifyProxy(&record, 0, &result), E_INVALIDARG);
    // Each round starts again from the good record, so that one excessive length alone causes the
    // refusal.
    for (auto* const text : {&record.host, &record.user, &record.password}) {
        record = good;
        text->length = 257;
        EXPECT_EQ(call(record, result), E_INVALIDARG);
    }
    record = good;
    record.host.length = 0;
    EXPECT_EQ(call(record, result), E_INVALIDARG);
    // All calls above share this variable, so a refused call has still replaced the 77.
    EXPECT_EQ(result, proxy_unreachable);
}

TEST_F(verify_proxy, judges_an_http_answer_by_its_status_code) {
    // The fixed parts take 13 + 4 = 17 bytes, so 8192 gives 8175 fillers and a head of exactly
    // 8192 bytes. A size below 17 would wrap around.
    const auto header_of_size = [](std::size_t size) {
        return "HTTP/1.1 200 " + std::string(size - 17, 'x') + "\r\n\r\n";
    };
    // Only the code in the status line counts: a 407 in the body or in the reason phrase is no
    // refusal, and a 502 still shows a working proxy. A head without its blank line, or one byte
    // over 8192, fails.
    const std::pair<std::string, proxy_test_result> cases[] = {
        {"HTTP/1.1 200 OK\r\nContent-Length: 407\r\n\r\n407", proxy_works},
        {"HTTP/1.1 502 407\r\n\r\n", proxy_works},
        {"HTTP/1.0 407 Proxy Authentication Required\r\nA: b\r\n\r\n", proxy_refused},
        {"HTTP/1.1 407\r\n\r\n", proxy_refused},
        {"HTTP/1.1 200 OK\r\n", proxy_test_failed},
        {header_of_size(8192), proxy_works},
        {header_of_size(8193), proxy_test_failed},
    };
    for (const auto& [answer, expected] : cases) {
        auto result = verify(local_proxy(HTTP_PROXY, proxy.port()));
        // Eleven characters end inside the status code, as in "HTTP/1.1 40", so a verdict on the
        // first piece alone would be wrong.
        const plain_socket client = proxy.serve({{http_request(), answer.substr(0, 11)}});
        started.run([] {}); // usually lets the first piece arrive by itself
        // The half-close that follows marks the end of the answer, so the unfinished head can be
        // judged without waiting for the time limit.
        client.send(answer.substr(11));
        ::shutdown(client.get(), SHUT_WR);
        EXPECT_EQ(result.get(), expected) << answer.substr(0, 40);
    }
}

TEST_F(verify_proxy, sends_credentials_to_an_http_proxy) {
    auto result = verify(local_proxy(HTTP_PROXY, proxy.port(), "me"));
    // The credentials are expected in the first request already, not only after a 407.
    proxy.serve({{http_request("Proxy-Authorization: Basic bWU6\r\n"), "HTTP/1.1 200 OK\r\n\r\n"}});
    EXPECT_EQ(result.get(), proxy_works);
}

TEST_F(verify_proxy, only_connects_to_a_proxy_of_any_other_type) {
    proxy_record record = local_proxy(9, proxy.port());
    // Only the low 16 bits may count: port 0x1F90 becomes 0xFFFF1F90 and must still reach the same
    // listener.
    record.port |= 0xFFFF0000;
    std::uint32_t result = 77;
    // Called directly, since the test reads the changed type from its own record. The connect
    // succeeds before accept() because the listening socket queues it.
    EXPECT_EQ(call(record, result), S_OK);
    EXPECT_EQ(result, proxy_works);
    EXPECT_EQ(record.type, FTP_PROXY);
    // An empty result means that the connection ended without a byte sent.
    EXPECT_EQ(proxy.accept().receive(1), "");
}

TEST_F(verify_proxy, finds_that_nobody_listens) {
    const reserved_port nobody;
    for (const auto type : {SOCKS5_PROXY, HTTP_PROXY, FTP_PROXY})
        EXPECT_EQ(verify(local_proxy(type, nobody.port())).get(), proxy_unreachable);
}

struct verify_proxy_in_mode : verify_proxy, testing::WithParamInterface<setting_values> {
    verify_proxy_in_mode() : verify_proxy(GetParam()) {}
};
INSTANTIATE_TEST_SUITE_P(all, verify_proxy_in_mode,
                         testing::Values(setting_values{}, port_less_mode, ui_mode));

TEST_P(verify_proxy_in_mode, has_closed_its_connection_when_it_returns_after_a_cancel) {
    for (const auto& [type, greeting] :
         {std::pair{SOCKS5_PROXY, without_login.expected}, {HTTP_PROXY, http_request()}}) {
        auto result = verify(local_proxy(type, proxy.port()));
        // The empty answer leaves the call waiting in mid-exchange. In the second round the event
        // is still set from the first, yet the greeting is expected, so an old signal must not end
        // a new call.
        const plain_socket client = proxy.serve({{greeting, ""}});
        platform::set_event(cancel.get());
        EXPECT_EQ(result.get(), proxy_test_cancelled);
        EXPECT_EQ(client.receive(1), "");
    }
}

// A plug-in that unloads may wait for its thread, so the call has to return before that.
TEST_P(verify_proxy_in_mode, returns_when_the_loop_ends_and_when_none_runs) {
    auto socks = verify(local_proxy(SOCKS5_PROXY, proxy.port()));
    const plain_socket first = proxy.serve({{without_login.expected, ""}});
    auto http = verify(local_proxy(HTTP_PROXY, proxy.port()));
    const plain_socket second = proxy.serve({{http_request(), ""}});
    // The action runs on the frame thread after its loop has ended. A call that needed the loop in
    // order to return would hang in get().
    started.stop([&] {
        EXPECT_EQ(socks.get(), proxy_test_not_run);
        EXPECT_EQ(http.get(), proxy_test_not_run);
    });
    EXPECT_EQ(first.receive(1), "");
    EXPECT_EQ(verify(local_proxy(HTTP_PROXY, proxy.port())).get(), proxy_test_not_run);
}

TEST_P(verify_proxy_in_mode, returns_when_start_cancel_and_stop_race) {
    std::vector<std::future<std::uint32_t>> results;
    // Even rounds use HTTP and odd ones SOCKS5, and the event is set after rounds 4, 9, 14 and 19.
    // Nobody answers the connections, so cancel and stop are the only ends expected.
    for (int i = 0; i < 20; ++i) {
        results.push_back(verify(local_proxy(i % 2 ? SOCKS5_PROXY : HTTP_PROXY, proxy.port())));
        if (i % 5 == 4) platform::set_event(cancel.get());
    }
    started.stop();
    for (auto& result : results)
        EXPECT_THAT(result.get(), testing::AnyOf(proxy_test_cancelled, proxy_test_not_run));
}

struct verify_proxy_with_fast_clock : verify_proxy {
    verify_proxy_with_fast_clock() : verify_proxy({}, 1000) {}
};

TEST_F(verify_proxy_with_fast_clock, gives_up_on_a_silent_proxy) {
    // The connection is queued but never answered. The same silence counts as a failed test for
    // HTTP, but as an unreachable proxy for SOCKS5.
    EXPECT_EQ(verify(local_proxy(HTTP_PROXY, proxy.port())).get(), proxy_test_failed);
    EXPECT_EQ(verify(local_proxy(SOCKS5_PROXY, proxy.port())).get(), proxy_unreachable);
}

// Timers fire in order, so the test's timeout comes before the answer however slow the machine is.
TEST_F(verify_proxy_with_fast_clock, waits_no_longer_than_30_seconds_for_an_http_answer) {
    auto result = verify(local_proxy(HTTP_PROXY, proxy.port()));
    const plain_socket client = proxy.serve({{http_request(), ""}});
    started.run([] {}); // the send's completion, which starts the receive, is queued by now
    const auto late = platform::make_object<timer_sink>();
    late->on_timer = [&](auto) { client.send("HTTP/1.1 200 OK\r\n\r\n"); };
    // One millisecond past the limit: a call that waited longer would receive this good answer and
    // report proxy_works.
    started.run([&] { started.frame->SetTimer(late.get(), 1, 30'001, false); });
    EXPECT_EQ(result.get(), proxy_test_failed);
    // The callback refers to the local client, so the timer has to be gone before the test
    // returns.
    started.run([&] { started.frame->KillTimers(late.get()); });
}

} // namespace
} // namespace framework
