#include "framework/dns/request_list.h"

#include "framework/dns/answers.h"
#include "framework/own_names.h"
#include "platform/files/file.h"
#include "platform/settings/profile.h"
#include "platform/threads/clock.h"
#include "platform/threads/wait.h"
#include "plugin_support/files/folders.h"

#include <future>
#include <gmock/gmock.h>

namespace framework {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr std::uint32_t first = 0x0100000A, second = 0x0200000A; // 10.0.0.1 and 10.0.0.2

struct lookup : dns_request {
    using dns_request::dns_request;
    void on_end() override { ++ends; }

    int ends = 0;
};

// Drives the list by hand. No message leaves the process, and system look-ups get no answer unless a test
// supplies one.
class request_list_test : public testing::Test, query_sender {
protected:
    request_list_test() {
        platform::replace_host_lookup([silence = silence_.get_future().share()](auto&) {
            silence.wait();
            return std::vector<std::string>();
        });
    }
    ~request_list_test() override { silence_.set_value(); }

    void system_answers(std::vector<std::string> addresses) {
        platform::replace_host_lookup(
            [asked = asked_system, addresses](auto&) { return ++*asked, addresses; });
    }

    bool send_query(std::string_view message, std::uint32_t server) override {
        sent.push_back(server);
        query = message;
        return !network_is_down;
    }

    void submit(lookup& request) {
        list.submit(request);
        list.work();
    }

    void answer(std::string message, std::uint32_t server = first) {
        list.on_answer(read_answer(message), server);
    }

    std::vector<std::uint32_t> sent_after(std::uint32_t milliseconds) {
        platform::set_tick64(platform::tick64() + milliseconds);
        sent.clear();
        list.work();
        return sent;
    }

    void run_until_done() {
        while (list.work())
            ASSERT_EQ(platform::wait(list.work_event(), 10000), platform::wait_status::signalled);
    }

    const std::string address = record(type_a, 60, "\1\2\3\4");
    bool network_is_down = false;
    std::vector<std::uint32_t> sent;
    std::string query; // the last one
    const std::shared_ptr<std::atomic<int>> asked_system = std::make_shared<std::atomic<int>>(0);
    request_list list{*this};

private:
    const own_names names_{"nameserver 10.0.0.1\nnameserver ::1\nnameserver 10.0.0.2\n",
                           "10.0.0.5 alpha.lan\n"};
    std::promise<void> silence_;
};

TEST_F(request_list_test, waits_longer_for_each_try) {
    lookup request("a.bc");
    submit(request);
    EXPECT_THAT(sent, ElementsAre(first));
    for (const std::uint32_t time : {1000, 1000, 2000, 4000, 8000}) {
        EXPECT_THAT(sent_after(time - 1000), IsEmpty()) << time;
        EXPECT_THAT(sent_after(1000), ElementsAre(first, second)) << time;
    }
    EXPECT_THAT(sent_after(15000), IsEmpty());
    EXPECT_EQ(request.result(), dns_result::pending);
    EXPECT_THAT(sent_after(1000), IsEmpty());
    EXPECT_EQ(request.result(), dns_result::failed);
    EXPECT_EQ(request.ends, 1);
}

TEST_F(request_list_test, accepts_only_a_matching_answer) {
    lookup request("a.bc"), same_name("a.bc."), later("a.bc");
    submit(request);
    submit(same_name);
    EXPECT_THAT(sent, ElementsAre(first)) << "one question for both";

    const std::string fitting = answer_to(query, {address});
    const auto with = [&](std::size_t position, char value) {
        std::string changed = fitting;
        changed[position] = value;
        return changed;
    };
    answer(with(1, static_cast<char>(~fitting[1]))); // another id
    answer(with(13, 'x'));                           // another name
    answer(with(19, 28));                            // another type
    answer(with(21, 3));                             // another class
    answer(fitting, second);                         // a server that was not asked
    EXPECT_EQ(request.result(), dns_result::pending);

    answer(with(13, 'A'));
    for (const lookup* each : {&request, &same_name}) {
        EXPECT_EQ(each->result(), dns_result::resolved);
        EXPECT_THAT(each->addresses(), ElementsAre("1.2.3.4"));
        EXPECT_EQ(each->ends, 1);
    }
    list.submit(later);
    EXPECT_THAT(later.addresses(), ElementsAre("1.2.3.4")) << "from the cache";
}

TEST_F(request_list_test, goes_on_at_once_when_no_server_is_left_to_answer) {
    lookup request("a.bc");
    submit(request);
    const std::string refusal = answer_to(query, {}, 3);
    sent.clear();
    answer(refusal);
    EXPECT_THAT(sent, ElementsAre(first, second));
    sent.clear();
    answer(refusal);
    answer(refusal, second);
    EXPECT_THAT(sent, IsEmpty()) << "the system may still know it";
    answer(answer_to(query, {address}), second);
    EXPECT_THAT(request.addresses(), ElementsAre("1.2.3.4"));
}

TEST_F(request_list_test, uses_the_system_resolver_when_no_server_can_be_asked) {
    system_answers({"10.0.0.7", "10.0.0.8"});
    lookup machine("workstation"), long_label(std::string(64, 'a') + ".bc"), offline("a.bc");
    submit(machine);
    submit(long_label);
    EXPECT_THAT(sent, IsEmpty());
    network_is_down = true;
    submit(offline);
    run_until_done();
    EXPECT_THAT(machine.addresses(), ElementsAre("10.0.0.7", "10.0.0.8"));
    EXPECT_THAT(long_label.addresses(), ElementsAre("10.0.0.7", "10.0.0.8"));
    EXPECT_THAT(offline.addresses(), ElementsAre("10.0.0.7", "10.0.0.8"));
}

TEST_F(request_list_test, gives_up_after_six_tries) {
    system_answers({});
    lookup machine("workstation");
    list.submit(machine);
    run_until_done();
    EXPECT_EQ(machine.result(), dns_result::failed);
    EXPECT_EQ(*asked_system, 6);
}

TEST_F(request_list_test, never_ends_a_cancelled_request) {
    lookup cancelled("a.bc"), waiting("a.bc"), alone("d.ef");
    submit(cancelled);
    submit(waiting);
    const std::string asked = query;
    submit(alone);
    list.cancel(cancelled);
    list.cancel(alone);
    answer(answer_to(query, {address}));
    answer(answer_to(asked, {address}));
    EXPECT_EQ(cancelled.ends + alone.ends, 0);
    EXPECT_EQ(waiting.ends, 1);
    EXPECT_FALSE(list.work());
}

TEST_F(request_list_test, ends_the_requests_of_a_frame_that_stops) {
    const auto frame = reinterpret_cast<const asyn_io_manager*>(this);
    lookup of_frame("a.bc", frame), other("a.bc");
    submit(of_frame);
    submit(other);
    list.end_requests(frame);
    EXPECT_EQ(of_frame.result(), dns_result::service_stopped);
    EXPECT_EQ(other.result(), dns_result::pending);
    list.end_requests(nullptr);
    EXPECT_EQ(other.result(), dns_result::service_stopped);
}

TEST_F(request_list_test, reads_and_writes_saved_addresses_in_its_work) {
    const std::string file = plugin_support::get_app_data_dir(true, true) + "host_db.dat";
    platform::write_profile(file, "domain_succ", "sync.norvek.example", "10.9.9.9|");
    lookup unanswered("sync.norvek.example"), answered("sync.norvek.example");
    submit(unanswered);
    while (unanswered.result() == dns_result::pending) sent_after(16000);
    EXPECT_THAT(unanswered.addresses(), ElementsAre("10.9.9.9"));

    submit(answered);
    platform::reset_event(list.work_event());
    answer(answer_to(query, {address}));
    EXPECT_EQ(platform::read_profile(file, "domain_succ", "sync.norvek.example"), "10.9.9.9|");
    EXPECT_EQ(platform::wait(list.work_event(), 0), platform::wait_status::signalled);
    list.work();
    EXPECT_EQ(platform::read_profile(file, "domain_succ", "sync.norvek.example"), "1.2.3.4|");
    platform::delete_file(file);
}

TEST_F(request_list_test, sends_no_query_for_names_known_locally) {
    const struct {
        std::string host;
        dns_result result;
        std::vector<std::string> addresses;
    } cases[] = {
        {"10.1.2.3", dns_result::resolved, {"10.1.2.3"}},
        {"10.1.2.3.", dns_result::resolved, {"10.1.2.3"}},
        {"alpha.lan", dns_result::resolved, {"10.0.0.5"}},
        {"alpha.lan.", dns_result::resolved, {"10.0.0.5"}},
        {"", dns_result::no_host, {}},
    };
    for (const auto& each : cases) {
        lookup request(each.host);
        list.submit(request);
        EXPECT_EQ(request.result(), each.result) << each.host;
        EXPECT_THAT(request.addresses(), testing::ElementsAreArray(each.addresses)) << each.host;
        EXPECT_EQ(request.ends, 1);
    }
}

} // namespace
} // namespace framework
