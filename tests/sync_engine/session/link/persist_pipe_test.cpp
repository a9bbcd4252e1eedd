#include "sync_engine/session/link/persist_pipe.h"

#include "framework/loaded_frame.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"
#include "support/fast_clock.h"
#include "support/stored_numbers.h"
#include "sync_engine/session/link/scripted_ping_server.h"

#include <gmock/gmock.h>
#include <semaphore>
#include <thread>

namespace halvesta {
namespace {

using testing::EndsWith;
using server = scripted_ping_server;

// A link with its frame, whose ping server is `server_`.
class keep_alive_link : public testing::Test {
protected:
    explicit keep_alive_link(std::uint32_t clock_rate = 1) : clock_(clock_rate) {
        this_client.peer_id = "0123456789ABCDEF";
        plugin_support::module_frame = frame_.frame.get();
        const auto settings = make_settings({
            {"halvesta/halvesta_ping_server", "127.0.0.1"},
            {"halvesta/ping_udp_port", std::to_string(server_.place().port)},
            {"peer_download/UDP_SOCKET_PORTAL_RECV_PACKET_NUM_EACH_TIME", "2"},
            {"peer_download/P2P_DEFAULT_DATA_PACKET_LENGTH", "0"}, // counts as not set
        });
        plugin_support::create_setting(settings.get());
        stored_port() = taken_.place().port;
        plugin_support::create_stat_data(stored_.get());
        frame_.run([&] { link_.emplace([&] { updates_.release(); }); });
    }
    ~keep_alive_link() override {
        frame_.run([&] { link_.reset(); });
        frame_.stop();
        plugin_support::destroy_stat_data();
        plugin_support::destroy_setting();
        plugin_support::module_frame = nullptr;
    }

    // Returns the link's address, as the server sees it.
    platform::endpoint log_in(const std::string& session = "session") {
        frame_.run([&] { link_->on_login(session, 7); });
        return server_.receive(keep_alive).from;
    }

    std::int64_t& stored_port() { return stored_->values["halvesta/udp_bind_port"]; }

    const fast_clock clock_;
    server server_;
    server taken_; // holds the port that the link tries first for itself
    const com_ptr<stored_numbers> stored_ = platform::make_object<stored_numbers>();
    std::counting_semaphore<> updates_{0};
    framework::loaded_frame frame_;
    std::optional<persist_pipe> link_;
};

TEST_F(keep_alive_link, answers_each_new_notice_three_times_and_reports_it_once) {
    const platform::endpoint link = log_in();
    for (const std::string& datagram :
         {server::notice(0), server::notice(5), server::notice(5), udp_scramble(3, server::notice(6))})
        server_.send(link, datagram);
    for (const std::uint32_t number : {5, 5, 5, 6, 6, 6})
        EXPECT_EQ(server_.receive(notice_answer).body,
                  server::number(number) + server::number(7) + "session");
    updates_.acquire();
    updates_.acquire();
    EXPECT_FALSE(updates_.try_acquire());
}

TEST_F(keep_alive_link, logs_out_before_a_new_session_and_at_the_shutdown) {
    log_in();
    frame_.run([&] { link_->on_login("second", 7); });
    EXPECT_THAT(server_.receive(log_out).body, EndsWith("second"));
    EXPECT_THAT(server_.receive(keep_alive).body, EndsWith("second"));
    frame_.run([&] { link_->on_shutdown(); });
    EXPECT_THAT(server_.receive(log_out).body, EndsWith("second"));
}

TEST_F(keep_alive_link, forgets_notices_and_redirections_at_the_shutdown) {
    server successor;
    platform::endpoint link = log_in();
    server_.send(link, server::notice(5));
    server_.send(link, server_.redirection(successor.place()));
    successor.receive(keep_alive);
    updates_.acquire();
    frame_.run([&] { link_->on_shutdown(); });

    link = log_in("of another account");
    server_.send(link, server::notice(5));
    updates_.acquire();
}

TEST_F(keep_alive_link, finds_its_server_anew_after_another_log_in) {
    server successor("127.0.0.3");
    const platform::endpoint link = log_in();
    server_.send(link, server_.redirection(successor.place()));
    successor.receive(keep_alive);
    frame_.run([&] { link_->on_login("second", 7); });
    EXPECT_THAT(server_.receive(keep_alive).body, EndsWith("second"));
}

TEST_F(keep_alive_link, drops_garbage_and_a_stranger_s_redirection_but_obeys_the_server_s) {
    const platform::endpoint link = log_in();
    server neighbour, stranger("127.0.0.2"), successor("127.0.0.3");
    for (server* const other : {&neighbour, &stranger})
        other->send(link, server_.redirection(other->place()));
    for (const std::string& garbage : {std::string(), std::string("g"), server::notice(1).substr(0, 41),
                                       std::string(9000, 'p'), udp_scramble(1, "gp")})
        server_.send(link, garbage);
    server_.send(link, server_.redirection(successor.place()));

    EXPECT_THAT(successor.receive(keep_alive).body, EndsWith("session"));
    EXPECT_EQ(neighbour.poll().code, 0);
    EXPECT_EQ(stranger.poll().code, 0);
    EXPECT_FALSE(updates_.try_acquire());
}

// Somebody who reads none of the traffic can still send in the server's name.
TEST_F(keep_alive_link, obeys_a_redirection_only_if_it_answers_the_last_keep_alive) {
    const platform::endpoint link = log_in();
    server stranger, successor;
    std::string redirection = server_.redirection(stranger.place());
    frame_.run([&] { link_->send_keep_alive(); });
    server_.receive(keep_alive);
    server_.send(link, redirection);
    for (std::uint32_t next = cmd::next_sequence(), guess = next - 10; guess != next; ++guess)
        server_.send(link, redirection.replace(2, 4, server::number(guess)));
    server_.send(link, server::notice(1));
    updates_.acquire(); // the others have been read before
    ASSERT_EQ(stranger.poll().code, 0);

    server_.send(link, server_.redirection(successor.place()));
    successor.receive(keep_alive);
}

TEST_F(keep_alive_link, returns_to_the_configured_port_when_a_redirection_names_none) {
    const platform::endpoint link = log_in();
    server other_port, successor("127.0.0.3", server_.place().port);
    server_.send(link, server_.redirection(other_port.place()));
    other_port.receive(keep_alive);
    other_port.send(link, other_port.redirection(successor.place().address, {}));
    successor.receive(keep_alive);
}

TEST_F(keep_alive_link, binds_a_port_after_the_stored_one_and_stores_it_once_the_server_answers) {
    const platform::endpoint link = log_in();
    EXPECT_THAT(link.port - taken_.place().port, testing::AllOf(testing::Ge(1), testing::Le(9)));
    frame_.run([&] { EXPECT_EQ(stored_port(), taken_.place().port); });
    server_.send(link, server::answer());
    server_.send(link, server::notice(1));
    updates_.acquire();
    frame_.run([&] { EXPECT_EQ(stored_port(), link.port); });
}

class keep_alive_link_with_fast_clock : public keep_alive_link {
protected:
    keep_alive_link_with_fast_clock() : keep_alive_link(200) {}

    // Replies to each request until `is_done`: the link may have given up a socket before its reply is sent.
    static void reply_until(server& from, const std::function<std::string()>& reply,
                            const std::function<bool()>& is_done) {
        for (; !is_done(); std::this_thread::sleep_for(std::chrono::milliseconds(1)))
            if (const server::request request = from.poll(); request.code != 0)
                from.send(request.from, reply());
    }
};

TEST_F(keep_alive_link_with_fast_clock, tries_other_ports_and_a_new_socket_until_the_server_is_heard) {
    server first, second;
    frame_.run([&] { link_->on_login("session", 7); });
    const std::vector<std::uint16_t> ports{first.place().port, second.place().port};
    reply_until(
        server_, [&] { return server_.redirection(first.place().address, ports); },
        [&] { return first.poll().code == keep_alive; });

    const platform::endpoint old_socket = second.receive(keep_alive).from;
    while (first.receive(keep_alive).from == old_socket) {
    }
    reply_until(first, [] { return server::notice(1); }, [&] { return updates_.try_acquire(); });
}

TEST(udp_socket_portal, takes_any_port_when_its_own_are_taken) {
    const auto open = [](std::vector<std::uint16_t> ports) { return udp_socket_portal::open({}, ports, {}); };
    const auto first = open({});
    const auto second = open({first->local_port()});
    ASSERT_TRUE(second);
    EXPECT_THAT(second->local_port(), testing::Not(testing::AnyOf(0, first->local_port())));
}

} // namespace
} // namespace halvesta
