// The HTTP client and the web requests against a server that the test plays.
#include "sync_engine/session/handlers/handler_rig.h"
#include "sync_engine/session/web/http_response_parse.h"

#include <future>
#include <random>

namespace halvesta {
namespace {

using namespace std::string_literals;
using framework::plain_socket;

// Posts a body, like an upload.
class poster final : public http_data_handler {
public:
    poster(server_address server, const http_context& context) : http_data_handler(server, context) {}

    // The future holds the reply's body, or the failure's code.
    std::future<std::string> post(std::string body) {
        ended_ = {};
        bytes_sent = 0;
        auto outcome = ended_.get_future();
        start_post("/f?", std::move(body), {"a=1", "b=2"});
        return outcome;
    }

    std::size_t bytes_sent = 0;

private:
    void on_sent(std::uint32_t bytes) override { bytes_sent += bytes; }
    void on_reply(std::string body) override { ended_.set_value(body); }
    void on_failure(const request_failure& failure) override {
        ended_.set_value(std::to_string(static_cast<int>(failure.code)));
    }

    std::promise<std::string> ended_;
};

class web_requests : public testing::Test {
protected:
    web_requests() {
        rig_.run([&] { poster_.emplace(rig_.server, rig_.context()); });
    }
    ~web_requests() override {
        rig_.run([&] { poster_.reset(); });
    }

    std::future<std::string> post(const std::string& body) {
        std::future<std::string> outcome;
        rig_.run([&] { outcome = poster_->post(body); });
        return outcome;
    }
    // Answers the request that the action starts, and returns its outcome.
    std::string outcome_of(const std::function<void()>& action, const std::string& reply) {
        rig_.run(action);
        const plain_socket connection = server_.accept();
        request_ = read_request(connection);
        connection.send(reply);
        EXPECT_EQ(connection.receive(1), "");
        return rig_.outcomes.next();
    }
    std::string host_line() const { return "Host: " + rig_.server.to_string() + "\r\n"; }

    const framework::plain_listener server_;
    handler_rig rig_{server_.port()};
    std::optional<poster> poster_;
    http_message request_;
};

std::string random_bytes(std::size_t count) {
    std::minstd_rand random(count + 1);
    std::string bytes(count, '\0');
    for (char& each : bytes) each = static_cast<char>(random() >> 8);
    return bytes;
}

TEST_F(web_requests, post_bodies_of_any_size_over_one_connection) {
    plain_socket connection;
    for (const std::size_t size : {0, 1, 65'535, 200'000, 4 << 20}) {
        const std::string body = random_bytes(size), reply = random_bytes(size / 3);
        std::future<std::string> outcome = post(body);
        if (connection.get() == -1) connection = server_.accept();
        const http_message request = read_request(connection);
        EXPECT_EQ(request.head,
                  "POST /f? HTTP/1.1\r\nAccept: */* \r\n" + host_line() +
                      "Cookie: a=1;b=2;\r\nContent-Type: application/octet-stream\r\nContent-Length: " +
                      std::to_string(size) + "\r\nConnection: Keep-Alive\r\n\r\n");
        EXPECT_TRUE(request.body == body) << size;
        connection.send(http_ok(reply));
        EXPECT_TRUE(outcome.get() == reply) << size;
        EXPECT_EQ(poster_->bytes_sent, request.head.size() + size);
    }
}

TEST_F(web_requests, connect_anew_when_the_kept_connection_was_closed_meanwhile) {
    plain_socket connection;
    for (const char* reply : {"first", "second"}) {
        std::future<std::string> outcome = post("body");
        ASSERT_EQ(connection.receive(1), "") << "the request goes over the old connection";
        connection = server_.accept();
        read_request(connection);
        connection.send(http_ok(reply));
        EXPECT_EQ(outcome.get(), reply);
        end_stream(connection);
    }
}

TEST_F(web_requests, keep_to_the_upload_limit) {
    rig_.run([&] { rig_.upload_limiter->SetLimit(100'000); });
    const std::string body = random_bytes(250'000);
    const std::uint64_t start = platform::tick64();
    const std::future<std::string> outcome = post(body);
    const plain_socket connection = server_.accept();
    EXPECT_TRUE(read_request(connection).body == body);
    EXPECT_GE(platform::tick64() - start, 1'000u);
    rig_.run([&] { poster_->reset(); });
}

TEST_F(web_requests, name_the_step_that_has_failed) {
    const std::pair<std::string, const char*> cases[] = {
        {"", "103"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 3\r\n\r\nab", "103"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 1\r\n\r\nab", "104"},
        {"HTTP/1.1 200 OK\r\nContent-Length: 268435457\r\n\r\n", "104"},
        {"HTTP/1.1 200 OK\r\nTransfer-Encoding: chunked\r\n\r\n", "104"},
        {std::string(8192, 'x'), "104"},
    };
    for (const auto& [reply, code] : cases) {
        std::future<std::string> outcome = post("body");
        {
            const plain_socket connection = server_.accept();
            read_request(connection);
            connection.send(reply);
        }
        EXPECT_EQ(outcome.get(), code) << reply.substr(0, 60);
    }

    std::future<std::string> outcome = post(std::string(64 << 20, 'x')); // more than the sockets hold
    plain_socket connection = server_.accept();
    connection.receive(1);
    connection.reset();
    EXPECT_EQ(outcome.get(), "102");

    const framework::reserved_port closed;
    rig_.proxy.apply({plugin_support::HTTP_PROXY, "127.0.0.1", closed.port()}, 0);
    EXPECT_EQ(post("body").get(), "101");
}

TEST_F(web_requests, register_only_with_a_text_that_is_the_number_0) {
    const std::pair<const char*, const char*> cases[] = {
        {R"({"ERRNO":"0"})", "registered \"anna\""}, {R"({"ERRNO":"10201"})", "register failed 151"},
        {R"({"ERRNO":"7"})", "register failed 153"}, {R"({"ERRNO":"x"})", "register failed 153"},
        {R"({"ERRNO":""})", "register failed 153"},  {R"({"ERRNO":0})", "register failed 153"},
        {R"(["ERRNO"])", "register failed 153"},     {"<html>", "register failed 153"},
    };
    for (const auto& [answer, expected] : cases) {
        const auto start = [&] {
            rig_.outcomes.in_next_callback = [&] {
                rig_.registration.emplace(rig_.server, rig_.context(), rig_.outcomes);
            };
            rig_.registration->start("\"anna\"", "00");
            rig_.registration->start("ignored", "00");
        };
        EXPECT_EQ(outcome_of(start, http_ok(answer)), expected) << answer;
    }
    EXPECT_THAT(
        request_.body,
        testing::StartsWith(
            R"({"ACTION":"register","PARA":{"user":"\"anna\"","pwd":"00","v":"10001","p":"PEER-ID-16-CHARS","s":")"));
}

TEST_F(web_requests, activate_each_account_under_its_own_escaped_name) {
    EXPECT_EQ(outcome_of([&] { rig_.activation->start("first"); }, "\r\n\r\n"), "activation failed 1");
    EXPECT_EQ(outcome_of([&] { rig_.activation->start("a b\r\n%41+&#"); },
                         "HTTP/1.1 404 No\r\nContent-Length: 0\r\n\r\n"),
              "activated");
    EXPECT_EQ(request_.head,
              "GET /interface/client/ephone.php?ephone=a%20b%0D%0A%2541%2B%26%23 HTTP/1.1\r\n" + host_line() +
                  "Connection: Keep-Alive\r\n"
                  "User-Agent: Mozilla/4.0 (compatible; MSIE 6.0; Windows NT 5.1)\r\n\r\n");
}

TEST_F(web_requests, accept_only_four_bytes_as_a_download_error) {
    EXPECT_EQ(outcome_of([&] { rig_.download_error->request({"/f?a", "key"}); }, http_ok("12345678")),
              "key 10002 0");
    EXPECT_THAT(request_.head, testing::StartsWith("GET /f?a&pc=check_error HTTP/1.1\r\n"));
}

TEST_F(web_requests, give_up_on_a_silent_server) {
    const struct {
        std::function<void()> start;
        std::uint32_t time;
        const char* outcome;
    } cases[] = {
        {[&] { rig_.registration->start("anna", "00"); }, 10'000, "register failed 152"},
        {[&] { rig_.activation->start("anna"); }, 30'000, "activation failed 2"},
        {[&] { rig_.download_error->request({"/f?", "key"}); }, 10'000, "key 10003 0"},
    };
    for (const auto& each : cases) {
        rig_.run(each.start);
        const plain_socket connection = server_.accept();
        read_request(connection);
        rig_.skip(each.time);
        EXPECT_EQ(rig_.outcomes.next(), each.outcome);
    }
}

TEST(http_response_parse, finds_the_first_value_of_a_name_in_a_whole_list) {
    const std::string body = "\2\0\0\0\1\0\0\0a\1\0\0\0x\1\0\0\0a\1\0\0\0y"s;
    const auto parsed = http_response_parse::parse(body + "rest");
    ASSERT_TRUE(parsed);
    EXPECT_EQ(parsed->value("a"), "x");
    EXPECT_EQ(parsed->value("A"), std::nullopt);
    for (std::size_t length = 0; length < body.size(); ++length)
        EXPECT_FALSE(http_response_parse::parse(body.substr(0, length))) << length;
}

} // namespace
} // namespace halvesta
