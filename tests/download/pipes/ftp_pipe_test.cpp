// How a pipe fetches its assignment from FTP servers that behave, and that do not.
#include "download/pipes/pipe_rig.h"
#include "peers/scripted_ftp_server.h"
#include "support/fast_clock.h"

#include <random>

namespace ferrant {
namespace {

using testing::ElementsAre;
using testing::EndsWith;

const std::string file = sample_bytes(100'000);
const std::string opening = "connecting connected ask request ";

// Changes the reply to every such command.
scripted_ftp_server::script answer(std::string verb, std::string reply) {
    return [=](ftp_exchange& exchange) {
        if (exchange.is(verb)) exchange.reply = reply;
    };
}

class ftp_pipes : public pipe_test {
protected:
    void expect_written(const range_list& ranges) {
        run([&] {
            EXPECT_EQ(output_->written.ranges(), ranges);
            for (const range& r : ranges)
                EXPECT_TRUE(output_->bytes.compare(r.pos(), r.length(), file, r.pos(), r.length()) == 0);
        });
    }
};

TEST_F(ftp_pipes, end_as_the_replies_demand) {
    const std::string whole = "size=100000 first-data done";
    const std::string unsized = "size=0 first-data end-of-stream";
    const std::string endless(100'000, 'x');
    // The command, its reply, the story after the login, and how many bytes are written.
    const std::tuple<const char*, std::string, std::string, std::size_t> cases[] = {
        {"", "120 Wait\r\n220-Hello\r\n230 in between\r\n 220 \r\n\r\n220 Ready", whole, file.size()},
        {"USER", "230 No password", whole, file.size()},
        {"EPSV", "500 What?", whole, file.size()},
        {"REST", "502 Not here", whole, file.size()},
        {"SIZE", "500 What?", unsized, file.size()},
        {"SIZE", "213 0", unsized, file.size()}, // of a file that is made on request
        {"SIZE", "213 50000", "size=50000 first-data done", 50'000},
        {"end", "451 Disk error", whole, file.size()},

        {"SIZE", "213 200000", "size=200000 first-data failed", file.size()},
        {"SIZE", "213 many", "failed", 0},
        {"SIZE", "213 9999999999999999999", "failed", 0},
        {"SIZE", "450 Busy", "failed", 0},
        {"SIZE", "213-" + endless, "failed", 0},
        {"SIZE", "213-\r\n" + std::string(100'000, '\n'), "failed", 0},
        {"SIZE", "HTTP/1.1 400 What?", "failed", 0},
        {"EPSV", "229 Extended (|||0|)", "failed", 0},
        {"EPSV", "229 Extended (|||65536|)", "failed", 0},
        {"EPSV", "229 Extended (|||1", "failed", 0},
        {"EPSV", "425 No", "failed", 0},
        {"RETR", "450 Busy", "failed", 0},
        {"RETR", "226 Done", "failed", 0},
        {"RETR", "550 No such file", "given-up", 0},
    };
    for (const auto& [command, reply, story, written] : cases) {
        SCOPED_TRACE(std::string(command) + ": " + reply.substr(0, 50));
        const scripted_ftp_server server(file, answer(command, reply));
        EXPECT_EQ(fetch(server.url()), opening + story);
        expect_written(written != 0 ? range_list{{0, written}} : range_list{});
        EXPECT_EQ(allowed_pipes() == 0, story == "given-up");
    }
}

TEST_F(ftp_pipes, end_with_the_login_if_it_fails) {
    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"", "421 Too many users", "failed"},         {"", "554 Not for you", "given-up"},
        {"USER", "530 Not you", "given-up"},          {"PASS", "530 Wrong", "given-up"},
        {"PASS", "332 And the account?", "given-up"}, {"PASS", "421 Wait", "failed"},
    };
    for (const auto& [command, reply, end] : cases) {
        const scripted_ftp_server server(file, answer(command, reply));
        EXPECT_EQ(fetch(server.url()), std::string("connecting ") + end) << reply;
    }
}

TEST_F(ftp_pipes, ask_for_each_range_on_one_connection) {
    const scripted_ftp_server server(file);
    const std::string port = std::to_string(server.port());
    EXPECT_EQ(fetch("ftp://a%40b:c%20d@127.0.0.1:" + port + "//x%2Fy%20z?1", {{10, 10}, {5000, 10}}),
              opening + "size=100000 first-data size=100000 done");
    expect_written({{10, 10}, {5000, 10}});
    EXPECT_EQ(allowed_pipes(), 5);
    EXPECT_THAT(server.commands(), ElementsAre("0 USER a@b", "0 PASS c d", "0 TYPE I", "0 SIZE /x/y z?1",
                                               "0 EPSV", "0 REST 10", "0 RETR /x/y z?1", "0 SIZE /x/y z?1",
                                               "0 EPSV", "0 REST 5000", "0 RETR /x/y z?1"));

    fetch(server.url());
    EXPECT_EQ(server.commands().at(11), "1 USER anonymous");
}

TEST_F(ftp_pipes, know_a_range_beyond_the_file) {
    const scripted_ftp_server server(file);
    EXPECT_EQ(fetch(server.url(), {{200'000, 10}}), opening + "size=100000 failed");
    EXPECT_EQ(allowed_pipes(), 5);
}

TEST_F(ftp_pipes, send_nothing_that_would_end_its_command_early) {
    const scripted_ftp_server server(file);
    const std::string host = "127.0.0.1:" + std::to_string(server.port());
    for (const std::string& url : {"a%0Ab@" + host + "/", "a:b%0D@" + host + "/", host + "/a%00b"})
        EXPECT_EQ(fetch("ftp://" + url), "given-up") << url;
    EXPECT_EQ(server.connection_count(), 0u);
}

// Each reply comes in the second request of a connection that has served the first.
TEST_F(ftp_pipes, replace_a_connection_that_has_aged) {
    const std::pair<const char*, const char*> cases[] = {
        {"SIZE", "421 Timeout"},
        {"SIZE", ""},
        {"SIZE", "226 Late"},
        {"end", "522 This TLS session is forgotten"},
    };
    for (const auto& [command, reply] : cases) {
        SCOPED_TRACE(reply);
        int requests = 0;
        const scripted_ftp_server server(file, [&](ftp_exchange& exchange) {
            if (exchange.is("SIZE")) ++requests;
            if (requests != 2) return;
            exchange.data.clear();
            if (!exchange.is(command)) return;
            exchange.reply = reply;
            exchange.closes = true;
        });
        fetch(server.url(), {{0, 10}});
        run([&] { assign(*pipe_, {{1000, 10}}); });
        EXPECT_THAT(wait_for_end(), EndsWith("connecting connected request size=100000 first-data done"));
        expect_written({{0, 10}, {1000, 10}});
    }
}

TEST_F(ftp_pipes, believe_the_end_of_an_unsized_file_only_if_all_agree) {
    const std::string certificate = authority_.issue();
    const std::pair<const char*, std::function<void(ftp_exchange&)>> cases[] = {
        {"end-of-stream", [](ftp_exchange&) {}},
        {"failed", [](ftp_exchange& exchange) { exchange.cuts = true; }},
        {"failed",
         [](ftp_exchange& exchange) {
             if (exchange.is("end")) exchange.reply = "426 Broken";
         }},
        {"failed",
         [](ftp_exchange& exchange) {
             if (exchange.is("end")) exchange.reply = "200 Well";
         }},
        {"failed", [](ftp_exchange& exchange) { exchange.closes = exchange.is("RETR"); }},
        {"failed",
         [](ftp_exchange& exchange) {
             if (exchange.is("end")) exchange = {.closes = true};
         }},
    };
    for (const auto& [end, change] : cases) {
        const scripted_ftp_server server(
            file,
            [&](ftp_exchange& exchange) {
                if (exchange.is("SIZE")) exchange.reply = "502 Not here";
                change(exchange);
            },
            certificate);
        EXPECT_THAT(fetch(server.url()), EndsWith(end));
    }
}

TEST_F(ftp_pipes, never_fall_back_to_a_plain_connection) {
    const std::tuple<const char*, std::string, const char*> cases[] = {
        {"AUTH", "502 Not here", "connecting given-up"},
        {"AUTH", "234 Go on\r\n230 Welcome", "connecting failed"}, // from somebody in between
        {"PBSZ", "503 Not now", "connecting given-up"},
        {"PROT", "534 Not here", "connecting given-up"},
    };
    for (const auto& [command, reply, story] : cases) {
        const scripted_ftp_server server(file, answer(command, reply), authority_.issue());
        EXPECT_EQ(fetch(server.url()), story) << reply;
        EXPECT_EQ(server.commands().size() == 1, command == std::string("AUTH")); // else it knows the login
    }
}

TEST_F(ftp_pipes, survive_damaged_replies) {
    std::minstd_rand random;
    for (int count = 0; count < 300; ++count) {
        const std::size_t damaged = random() % 11;
        std::size_t replies = 0;
        const scripted_ftp_server server(file, [&](ftp_exchange& exchange) {
            // A wrong port would be that of another program.
            if (replies++ != damaged || exchange.is("EPSV")) return;
            exchange.reply[random() % exchange.reply.size()] ^= static_cast<char>(1 << random() % 8);
            if (random() % 2) exchange.reply.resize(random() % exchange.reply.size());
            exchange.closes = true;
        });
        fetch(server.url());
        run([&] { EXPECT_TRUE(file.starts_with(output_->bytes)) << "run " << count; });
    }
}

// The clock comes first, so that its rate never changes while the frame runs.
class ftp_pipes_in_fast_time : fast_clock, public ftp_pipes {
protected:
    ftp_pipes_in_fast_time() : fast_clock(500) {}
};

TEST_F(ftp_pipes_in_fast_time, fail_when_the_server_falls_silent) {
    for (const char* const command : {"", "SIZE", "RETR"}) {
        const scripted_ftp_server server(file, answer(command, ""));
        EXPECT_THAT(fetch(server.url()), EndsWith("failed")) << command;
    }
}

// However many pipes meet the redirect, none goes on with the wrong protocol.
TEST_F(ftp_pipes, take_over_from_http_pipes) {
    const scripted_ftp_server server(file);
    const scripted_http_server http(
        [&](const received_request&) { return status_answer(302, "Location: " + server.url() + "\r\n"); });
    use_url(http.url());
    const com_ptr<server_pipe> other = open_pipe({});
    wait_for({"ask"});
    open_pipe();
    EXPECT_THAT(wait_for_end(), EndsWith("redirect"));
    run([&] {
        other->Close();
        other->Open();
    });
    EXPECT_THAT(wait_for_end(), EndsWith("redirect"));
    open_pipe();
    EXPECT_THAT(wait_for_end(), EndsWith("done"));
    EXPECT_EQ(http.connection_count(), 2u);
    expect_written({{0, file.size()}});
}

} // namespace
} // namespace ferrant
