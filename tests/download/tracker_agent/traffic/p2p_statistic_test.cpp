/*
 * Checks how traffic counters keep the figures of one run apart from those of all runs, and how
 * Save brings both into a store of named numbers. The tests put the figures of earlier runs into
 * the store, create the counters after that, and report transfers to them while the tick clock is
 * moved by hand. The results are then read through the getters or straight from the store. The
 * fixture installs the store before a test creates its counters, and puts the clock back
 * afterwards, so that the tests do not affect each other.
 */
#include "download/tracker_agent/traffic/p2p_statistic.h"

#include "platform/threads/clock.h"
#include "plugin_support/host_access/stat_data.h"
#include "support/stored_numbers.h"

#include <gtest/gtest.h>

namespace corvale {
namespace {

constexpr auto udp = peer_traffic::udp;
constexpr auto same_nat_tcp = peer_traffic::same_nat_tcp;

class p2p_statistic_test : public testing::Test {
protected:
    p2p_statistic_test() { plugin_support::create_stat_data(store_.get()); }
    ~p2p_statistic_test() override {
        plugin_support::destroy_stat_data();
        platform::set_tick64(before_);
    }

    // Empties the windows of all speed meters, so that a transfer's speed is that of the full five seconds.
    static void pass_an_hour() { platform::set_tick64(platform::tick64() + 3'600'000); }

    // Returns -1 for a name that is not stored, so that an expected 0 proves the name was written.
    std::int64_t stored(const std::string& name) const {
        const auto found = store_->values.find(name);
        return found == store_->values.end() ? -1 : found->second;
    }

    const com_ptr<stored_numbers> store_ = platform::make_object<stored_numbers>();

private:
    // Initialized before a test moves the clock, so the destructor can set it back.
    const std::uint64_t before_ = platform::tick64();
};

std::uint32_t highest_speed(IP2pStatistic& counters, peer_traffic kind, traffic_direction direction,
                            bool lifetime) {
    std::uint32_t speed = 0;
    EXPECT_EQ(counters.GetSpeedMax(kind, direction, lifetime, &speed), S_OK);
    return speed;
}

// Takes the getter as a member pointer and deduces the width of the figure from it, so one helper
// serves them all.
template <class Value>
Value get(IP2pStatistic& counters, HRESULT (IP2pStatistic::*getter)(bool, Value*), bool lifetime) {
    Value value = 0;
    EXPECT_EQ((counters.*getter)(lifetime, &value), S_OK);
    return value;
}

TEST_F(p2p_statistic_test, keeps_the_highest_speed_of_the_run_and_of_all_runs) {
    // The record of an earlier run, which the counters must find when they are created.
    store_->values["p2p_io/udp_send_speed_max"] = 900;
    const auto counters = platform::make_object<CP2pStatistic>();
    const auto send = [&](std::uint32_t bytes) {
        pass_an_hour();
        counters->OnSend(udp, bytes);
    };
    // 4000 bytes over five seconds are 800 a second: the highest of this run, but below the stored
    // 900.
    send(4000);
    EXPECT_EQ(highest_speed(*counters, udp, traffic_direction::send, false), 800);
    EXPECT_EQ(highest_speed(*counters, udp, traffic_direction::send, true), 900);
    // 5000 bytes give 1000 a second, which beats both records. The 10 bytes after them give 2 and
    // must not lower either.
    send(5000);
    send(10);
    EXPECT_EQ(highest_speed(*counters, udp, traffic_direction::send, false), 1000);
    EXPECT_EQ(highest_speed(*counters, udp, traffic_direction::send, true), 1000);
    // The sends must leave the other direction and the other kinds of traffic at zero.
    EXPECT_EQ(highest_speed(*counters, udp, traffic_direction::receive, true), 0);
    EXPECT_EQ(highest_speed(*counters, same_nat_tcp, traffic_direction::send, true), 0);

    // Clearing the run's record brings the lifetime figure back to 900. So the 1000 had only been
    // compared with the stored record and had not replaced it.
    counters->ClearSpeedMax(udp, traffic_direction::send, false);
    EXPECT_EQ(highest_speed(*counters, udp, traffic_direction::send, false), 0);
    EXPECT_EQ(highest_speed(*counters, udp, traffic_direction::send, true), 900);
    counters->ClearSpeedMax(udp, traffic_direction::send, true);
    EXPECT_EQ(highest_speed(*counters, udp, traffic_direction::send, true), 0);
}

TEST_F(p2p_statistic_test, adds_each_run_to_the_lifetime_figures) {
    constexpr std::int64_t many = 5'000'000'000; // more than 32 bits hold
    store_->values = {{"p2p_overall/on_line_time", 10},
                      {"p2p_overall/upload_time", 20},
                      {"p2p_overall/total_send_bytes", many},
                      {"p2p_overall/upload_count", 7}};
    // The second pass creates new counters on the same store, so it begins with what the first has
    // saved.
    for (const int run : {1, 2}) {
        SCOPED_TRACE(run);
        const auto counters = platform::make_object<CP2pStatistic>();
        pass_an_hour();
        // The arguments are start, duration and bytes. The first two uploads cover 1000 to 3000
        // and 2000 to 5000, together 4000 ms, as the shared second counts once. The third adds
        // 1999 ms, which makes 5999 ms and 1000 bytes.
        counters->OnUpload(1000, 2000, 300);
        counters->OnUpload(2000, 3000, 300); // overlaps
        counters->OnUpload(9000, 1999, 400);
        counters->OnDownload(1000, 4500, 70);
        // The number is the length of the name. "one" comes twice and counts once, so this makes
        // two peers.
        for (const char* const peer : {"one", "two", "one"}) counters->AddPureUploadPeer(3, peer);
        counters->AddUpDownPeer(3, "two");
        // A null name of length 0 is accepted and counts as a peer of its own, so the up-and-down
        // count is 2 with "two". That "two" is in both groups changes neither count.
        counters->AddUpDownPeer(0, nullptr);

        EXPECT_EQ(get(*counters, &IP2pStatistic::GetSendBytes, false), 1000);
        EXPECT_EQ(get(*counters, &IP2pStatistic::GetRecvBytes, false), 70);
        EXPECT_EQ(get(*counters, &IP2pStatistic::GetUploadCount, false), 3);
        // Before Save the lifetime figures are those of earlier runs alone: in the second run this
        // is many + 1000, without the 1000 bytes just sent.
        EXPECT_EQ(get(*counters, &IP2pStatistic::GetSendBytes, true), many + (run - 1) * 1000);
        EXPECT_EQ(get(*counters, &IP2pStatistic::GetUploadCount, true), 7 + (run - 1) * 3);
        std::uint32_t upload_time = 0;
        counters->GetUploadTime(&upload_time);
        EXPECT_EQ(upload_time, 20 + (run - 1) * 5);
        // The clock was moved on by an hour after the counters were created; a lower bound leaves
        // room for time that really passes.
        EXPECT_GE(get(*counters, &IP2pStatistic::GetOnlineTime, false), 3600);

        // The exact online time is not known in advance, so the lifetime figure is compared with
        // its old value plus what Save stores for this run.
        const std::int64_t online_before = stored("p2p_overall/on_line_time");
        counters->Save();
        EXPECT_EQ(stored("p2p_overall_once/upload_time"), 5) << "of 5999 ms";
        EXPECT_EQ(stored("p2p_overall_once/download_time"), 4);
        EXPECT_EQ(stored("p2p_overall_once/total_send_bytes"), 1000);
        EXPECT_EQ(stored("p2p_overall_once/upload_count"), 3);
        EXPECT_EQ(stored("p2p_overall/on_line_time"),
                  online_before + stored("p2p_overall_once/on_line_time"));
        // Whole seconds are added, so two runs give 20 + 5 + 5 = 30, where the sum of the
        // milliseconds would give 31.
        EXPECT_EQ(stored("p2p_overall/upload_time"), 20 + run * 5);
        EXPECT_EQ(stored("p2p_overall/total_send_bytes"), many + run * 1000);
        EXPECT_EQ(stored("p2p_overall/total_recv_bytes"), run * 70);
        EXPECT_EQ(stored("p2p_overall/upload_count"), 7 + run * 3);
        EXPECT_EQ(stored("p2p_overall/pure_upload_count"), run * 2);
        EXPECT_EQ(stored("p2p_overall/up_down_count"), run * 2);
    }
}

TEST_F(p2p_statistic_test, stores_the_traffic_of_each_kind) {
    // Two records of 50 from earlier runs: the first stays below unbroken, the second is beaten.
    store_->values = {{"p2p_io/same_nat_tcp_recv_speed_max", 50}, {"p2p_io/diff_nat_tcp_send_speed_max", 50}};
    const auto counters = platform::make_object<CP2pStatistic>();
    pass_an_hour();
    // 100 bytes give a speed of 20 and the later 200 bytes give 40, because the hour between them
    // keeps the two apart. The run's highest is thus 40, from two receives with 300 bytes.
    counters->OnReceive(same_nat_tcp, 100);
    // 3,221,225,472 bytes, more than a signed 32-bit number holds, so a signed step on the way to
    // the store would show as a negative figure.
    counters->OnSend(peer_traffic::diff_nat_tcp, 0xC000'0000);
    pass_an_hour();
    counters->OnReceive(same_nat_tcp, 200);
    counters->Save();

    EXPECT_EQ(stored("p2p_io_once/same_nat_tcp_recv_times"), 2);
    EXPECT_EQ(stored("p2p_io_once/same_nat_tcp_recv_bytes"), 300);
    EXPECT_EQ(stored("p2p_io_once/same_nat_tcp_recv_speed_max"), 40);
    EXPECT_EQ(stored("p2p_io/same_nat_tcp_recv_speed_max"), 50);
    EXPECT_EQ(stored("p2p_io_once/diff_nat_tcp_send_bytes"), 0xC000'0000);
    EXPECT_EQ(stored("p2p_io/diff_nat_tcp_send_speed_max"), 0xC000'0000 / 5);
    // A kind without traffic is stored as zero and not left out, since stored would return -1 for
    // a missing name.
    EXPECT_EQ(stored("p2p_io_once/udp_send_times"), 0);
    // The exact number of names in the store, the two put there at the start included, so one name
    // too many or too few fails.
    EXPECT_EQ(store_->values.size(), 24 + 16);
}

} // namespace
} // namespace corvale
