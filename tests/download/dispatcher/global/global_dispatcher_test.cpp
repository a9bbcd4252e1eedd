#include "download/dispatcher/dispatcher_test.h"
#include "plugin_support/host_access/stat_data.h"
#include "support/stored_numbers.h"

#include <deque>
#include <future>

namespace wendle {
namespace {

global_dispatcher& global() {
    return global_dispatcher::instance();
}

// A registered task whose figures the test sets.
struct scripted_task final : task_dispatcher {
    scripted_task() { global().add_task(this); }
    ~scripted_task() { global().remove_task(this); }

    std::size_t pipe_count() const override { return 0; }
    pipe_wrappers list_pipes() const override { return {}; }
    pipe_wrappers get_due_pipes() override {
        ++cycles;
        on_cycle();
        return {};
    }
    pipe_wrappers get_reservable_pipes() const override { return {}; }
    std::int32_t task_weight() const override { return 20; }
    std::int32_t current_speed() const override { return current; }
    std::int32_t average_speed() const override { return average; }
    std::int32_t latest_period_speed() const override { return latest; }
    std::int32_t previous_period_speed() const override { return previous; }
    std::int32_t average_speed_since_reset() const override { return average; }
    void set_speed_limit(std::int32_t value) override { limit = value; }
    void run_pass() override {}

    std::int32_t current = unknown_speed, average = unknown_speed;
    std::int32_t latest = unknown_speed, previous = unknown_speed;
    std::int32_t limit = 0;
    int cycles = 0;
    std::function<void()> on_cycle = [] {};
};

class global_dispatcher_test : public dispatcher_test {
protected:
    global_dispatcher_test() { plugin_support::create_stat_data(statistics_.get()); }
    ~global_dispatcher_test() override {
        plugin_support::destroy_stat_data();
        download_limit_holder = nullptr;
    }

    // Reports the network's condition, and runs a cycle that is late enough to take it.
    void report_condition(std::int64_t sample) {
        statistics_->values["network_condition/autonomous_lan"] = sample;
        skip_time(2000);
        global().dispatch_now(true);
    }

private:
    const com_ptr<stored_numbers> statistics_ = platform::make_object<stored_numbers>();
};

TEST(global_dispatcher_timer, runs_cycles_even_with_an_interval_of_0) {
    framework::loaded_frame frame;
    plugin_support::module_frame = frame.frame.get();
    plugin_support::create_setting(
        make_settings({{"global_dispatcher/connect_dispatch_interval", "0"}}).get());
    std::optional<scripted_task> task;
    std::promise<void> third_cycle;
    const std::future<void> reached = third_cycle.get_future();
    frame.run([&] {
        task.emplace().on_cycle = [&] {
            if (task->cycles == 3) third_cycle.set_value();
        };
    });
    reached.wait();
    frame.run([&] {
        task.reset();
        global_dispatcher::destroy_instance();
    });
    plugin_support::destroy_setting();
    plugin_support::module_frame = nullptr;
}

TEST_F(global_dispatcher_test, cycles_on_demand_neither_nest_nor_take_more_than_a_twentieth_of_the_time) {
    use_settings({{"global_dispatcher/connect_dispatch_interval", "10000000"}});
    scripted_task task;
    task.on_cycle = [] {
        skip_time(100'000);
        global().dispatch_now(true);
    };
    const auto cycles_after = [&](std::uint64_t pause, bool force) {
        skip_time(pause);
        global().dispatch_now(force);
        return task.cycles;
    };
    EXPECT_EQ(cycles_after(0, false), 1);
    EXPECT_EQ(cycles_after(1'000'000, false), 1);
    EXPECT_EQ(cycles_after(4'000'000, false), 2);
    EXPECT_EQ(cycles_after(0, true), 3);
}

TEST_F(global_dispatcher_test, opens_a_limited_number_of_due_pipes_for_each_task_and_the_best_first) {
    use_settings({{"global_dispatcher/max_open_count_each_task", "1"}});
    fake_download download(MiB);
    std::deque<scripted_task> others(2);
    download.task->learn_size();
    std::vector<com_ptr<fake_resource>> mirrors;
    for (const std::int32_t speed_hint : {100'000, 900'000, 500'000, 200'000}) {
        mirrors.push_back(platform::make_object<fake_resource>(*download.task, "mirror", false));
        mirrors.back()->speed_hint = speed_hint;
        download.bridge->AddResource(mirrors.back().get());
    }
    for (const auto& mirror : mirrors) mirror->pipes.at(0)->fail();
    download.bridge->run_pass();
    const auto opens_after_a_cycle = [&] {
        skip_time(100'000);
        global().dispatch_now(true);
        std::vector<int> opens;
        for (const auto& mirror : mirrors) opens.push_back(mirror->pipes.at(0)->opens);
        return opens;
    };
    EXPECT_EQ(opens_after_a_cycle(), (std::vector{1, 2, 1, 1}));
    others.pop_back(); // fewer tasks may each open more
    EXPECT_EQ(opens_after_a_cycle(), (std::vector{2, 2, 2, 2}));
}

TEST_F(global_dispatcher_test, opening_a_pipe_may_end_every_task) {
    std::deque<fake_download> downloads;
    for (int i = 0; i < 3; ++i) downloads.emplace_back(MiB).start();
    for (fake_download& download : downloads) {
        download.pipe(0).fail();
        download.bridge->run_pass();
    }
    downloads[0].task->on_call = [&] {
        for (fake_download& download : downloads) download.bridge = nullptr;
    };
    const com_ptr<fake_pipe> first(&downloads[0].pipe(0)), last(&downloads[2].pipe(0));
    skip_time(100'000);
    global().dispatch_now(true);
    EXPECT_EQ(first->opens, 2);
    EXPECT_EQ(last->opens, 1);
}

TEST_F(global_dispatcher_test, adds_up_the_known_speeds) {
    scripted_task a, b, unmeasured;
    EXPECT_EQ(global().get_average_speed(), unknown_speed);
    a.current = b.current = INT32_MAX - 1;
    global().dispatch_now(true);
    EXPECT_EQ(global().get_total_download_speed(), INT32_MAX);

    a.current = a.previous = 100'000;
    b.current = b.latest = 0;
    global().dispatch_now(true);
    EXPECT_EQ(global().get_total_download_speed(), 100'000);
    EXPECT_EQ(global().bandwidth().peak(), INT32_MAX);
    EXPECT_FALSE(global().speed_limited());
    EXPECT_EQ(global().get_speed_trend(), speed_trend::falling);
    b.latest = 200'000;
    skip_time(1800);
    EXPECT_EQ(global().get_speed_trend(), speed_trend::rising);
}

TEST_F(global_dispatcher_test, bounds_the_speed_limit_and_notices_when_the_lower_of_two_is_reached) {
    scripted_task task;
    for (const auto& [given, passed] : {std::pair{0, 1}, {-1, -1}, {-2, 1 << 30}, {1000, 1000}}) {
        global().set_download_speed_limit(given);
        EXPECT_EQ(task.limit, passed);
    }
    const auto limited_at = [&](std::int32_t current, std::int32_t average) {
        task.current = current;
        task.average = average;
        global().dispatch_now(true);
        return global().speed_limited();
    };
    EXPECT_TRUE(limited_at(900, 0));
    EXPECT_TRUE(limited_at(0, 900));
    EXPECT_FALSE(limited_at(899, 899));
    ASSERT_EQ(plugin_support::module_frame->CreateSpeedLimit(download_limit_holder.out()), S_OK);
    download_limit_holder->SetLimit(500);
    EXPECT_TRUE(limited_at(450, 0));
}

TEST_F(global_dispatcher_test, follows_the_network_condition_only_when_asked_to) {
    const network_condition& network = global().network();
    const auto state = [&] {
        return std::tuple(network.network_moderate(), network.network_severe(), network.lan_delay());
    };
    report_condition(2);
    EXPECT_EQ(state(), std::tuple(false, false, 0u));
    global().set_connection_optimization(1);
    report_condition(2);
    EXPECT_EQ(state(), std::tuple(false, false, 500u));
    EXPECT_EQ(network_condition::get_autonomous_lan(), 0);
    report_condition(2);
    EXPECT_EQ(state(), std::tuple(true, false, 1000u));
    for (int i = 0; i < 12; ++i) report_condition(2);
    EXPECT_EQ(state(), std::tuple(false, true, 5000u));

    scripted_task task;
    task.current = 1000;
    global().set_download_speed_limit(1000);
    report_condition(3);
    EXPECT_EQ(state(), std::tuple(false, false, 4500u));
}

TEST_F(global_dispatcher_test, sources_get_no_further_pipes_while_these_would_not_help) {
    const auto report_ten_times = [&](std::int64_t sample) {
        for (int n = 0; n < 10; ++n) report_condition(sample);
    };
    global().set_connection_optimization(1);
    report_ten_times(2);
    fake_download download(64 * MiB);
    download.start();
    EXPECT_EQ(download.origin->pipes.size(), 1u);
    report_ten_times(1); // moderate
    download.bridge->AddResource(download.origin.get());
    EXPECT_EQ(download.origin->pipes.size(), 2u);
    report_ten_times(0);
    download.serve(1);
    EXPECT_EQ(download.origin->pipes.size(), 5u);

    scripted_task fast;
    fast.current = 1000;
    global().set_download_speed_limit(1000);
    global().dispatch_now(true);
    fake_download another(64 * MiB);
    another.start();
    EXPECT_EQ(another.origin->pipes.size(), 1u);
    global().set_connection_optimization(0);
    another.bridge->AddResource(another.origin.get());
    EXPECT_GT(another.origin->pipes.size(), 1u);
}

TEST_F(global_dispatcher_test, connection_limits_are_read_as_they_are_and_set_to_at_least_one) {
    use_settings({{"env/user_global_udt_connection_limit", "0"}, {"env/user_syn_connection_limit", "10"}});
    connection_limits& limits = global().limits();
    EXPECT_EQ(limits.get_global_connection_limit(), connection_limits::unlimited);
    EXPECT_EQ(limits.get_global_udt_connection_limit(), 0u);
    EXPECT_EQ(limits.syn_budget(), 8u);
    limits.set_global_udt_connection_limit(0);
    limits.set_syn_connection_limit(2);
    EXPECT_EQ(limits.get_global_udt_connection_limit(), 1u);
    EXPECT_EQ(limits.syn_budget(), 1u);
}

TEST(speed_trend, needs_a_large_change_or_a_noticeable_one_of_15_percent) {
    using enum speed_trend;
    const std::tuple<std::int32_t, std::int32_t, speed_trend> cases[] = {
        {-1, 100, unknown},
        {100, -1, unknown},
        {0, 100, unknown},
        {100, 0, falling},
        {1000, 16'359, steady},
        {1000, 16'360, rising},
        {200'000, 170'001, steady},
        {200'000, 170'000, falling},
        {1'000'000, 1'051'199, steady},
        {1'000'000, 1'051'200, rising},
        {INT32_MAX, INT32_MAX - 20'000, steady},
    };
    for (const auto& [previous, latest, trend] : cases)
        EXPECT_EQ(trend_between(previous, latest), trend) << previous << " to " << latest;
}

} // namespace
} // namespace wendle
