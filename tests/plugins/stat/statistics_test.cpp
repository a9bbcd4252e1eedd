/*
 * Tests the statistics service against a scripted agent that takes the place of the network.
 * Reports go in through the service, come out as packets which the tests decode, and are answered,
 * failed or left open by the agent. What the sources log then shows who was told about it. Packets
 * and replies are handled on the frame, within on_frame, so the tests look at them there as well.
 */
#include "platform/threads/clock.h"
#include "plugin_support/wire/byte_stream.h"
#include "plugins/stat/scripted_agent.h"
#include "plugins/stat/statistics_host.h"

#include <thread>

namespace zu_stat {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::SizeIs;

// The agent is registered before a test starts the host, so the service finds it when it wants to
// send.
class statistics : public testing::Test, protected statistics_host {
protected:
    statistics() { host_->RegisterObject(IBackAgent::iid, agent_.get()); }
    // The host must stop while the agent is still registered and alive, since agent_ is destroyed
    // before the base class gets its turn.
    ~statistics() override {
        stop();
        host_->UnregisterObject(IBackAgent::iid);
    }

    const com_ptr<scripted_agent> agent_ = platform::make_object<scripted_agent>();
};

TEST_F(statistics, a_report_names_the_client_and_holds_the_record) {
    store_settings(*query_service<ISetting>(), {{"env/product_release_id", "65538"},
                                                {"env/product_flag", "128"},
                                                {"env/partner_id", "partner"},
                                                {"env/vorhelm_version", "1.2"}});
    start();
    on_frame([&] {
        report("module", "first");
        report("module", "second");
        EXPECT_THAT(agent_->servers, ElementsAre("stat.norvek.example:80")); // one sender for all

        const stat_command first = stat_command::decode(agent_->first_packet());
        EXPECT_EQ(first.sequence, 1);
        // The setting is decimal: 65538 is 0x10002, which the text form below shows as (1,2). The
        // product flag 128 is likewise read back as 0x80.
        EXPECT_EQ(first.release_id, 0x10002);
        EXPECT_TRUE(first.compressed);
        EXPECT_EQ(first.code, stat_command::report_statistic);
        plugin_support::byte_stream fields(first.fields.data(), first.fields.size());
        const std::string peer_id = fields.read_string_host_order();
        EXPECT_THAT(peer_id, SizeIs(16));
        EXPECT_EQ(fields.read_u32(), 0x80);
        // The last text is the record in bencode: a dictionary whose key "name" has the five
        // letters of "first" as its value.
        for (const char* text : {"partner", "1.2", "module", "first", "d4:name5:firste"})
            EXPECT_EQ(fields.read_string_host_order(), text);
        EXPECT_EQ(fields.bytes_left(), 0);

        std::string text;
        plugin_support::CStringSetter setter(&text);
        agent_->sent->commands.at(0)->ToString(&setter);
        EXPECT_EQ(text,
                  "Version: 101\r\nSequence: 1\r\n_body_len: " + std::to_string(first.fields.size() + 8) +
                      "\r\nClient Version:65538(1,2)\r\nneed compress: 256\r\n"
                      "Commands: 1[cmd_report_statistic]\r\nParameters: \n"
                      "peer_id: " +
                      peer_id +
                      "\r\nproduct_flag: 128\r\npartner_id: partner\r\nvorhelm_version: 1.2\r\n"
                      "module_name: module\r\nstat_data_name: first\r\nstat_data: d4:name5:firste\r\n\r\n");

        agent_->answer_record("d5:valuei4ee"); // reaches nobody
        // The answer has used up the first packet, so the second report is now at the front.
        EXPECT_EQ(stat_command::decode(agent_->first_packet()).sequence, 2);
    });
}

TEST_F(statistics, an_active_source_gets_the_reply_to_its_report) {
    start();
    const auto source = make_source("source"), other = make_source("other");
    on_frame([&] {
        const auto report = [&] { return service_->ReportStatObject(report_id, source.get()); };
        // A source must be added before it can report or be removed, and it can be added only
        // once.
        EXPECT_EQ(report(), E_UNEXPECTED);
        EXPECT_EQ(service_->RemoveStatObject(source.get()), E_UNEXPECTED);
        EXPECT_EQ(service_->AddStatObject(source.get()), S_OK);
        EXPECT_EQ(service_->AddStatObject(source.get()), E_UNEXPECTED);
        EXPECT_EQ(service_->AddStatObject(other.get()), S_OK);
        // A source that fails to give its record fails the report, and nothing is sent.
        source->has_record = false;
        EXPECT_EQ(report(), E_UNEXPECTED);
        source->has_record = true;
        EXPECT_THAT(agent_->sent->commands, IsEmpty());

        // Six reports get five answers here. A good one gives "0 4"; one that is not bencode still
        // succeeds, but without a value, hence "0 0"; one with the wrong command code is dropped.
        // The failure and the reply that lacks its first 16 bytes give "-1 0" each. The sixth
        // report stays open for the next step.
        for (int i = 0; i < 6; ++i) EXPECT_EQ(report(), S_OK);
        agent_->answer_record("d5:valuei4ee");
        agent_->answer_record("no bencode");
        agent_->answer_record("d5:valuei4ee", stat_command::report_statistic); // reaches nobody
        agent_->fail();
        agent_->answer(scripted_agent::reply("d5:valuei4ee", 2).substr(16));
        EXPECT_THAT(source->replies, ElementsAre("0 4", "0 0", "-1 0", "-1 0"));

        // Not even if it was added again meanwhile.
        source->replies.clear();
        EXPECT_EQ(service_->RemoveStatObject(source.get()), S_OK);
        EXPECT_EQ(service_->AddStatObject(source.get()), S_OK);
        agent_->answer_record("d5:valuei4ee");
        EXPECT_THAT(source->replies, IsEmpty());

        agent_->sent->refuses = true;
        // A refused send shows up as a failed reply, not in the result of the report, which is
        // still S_OK. The source removes itself during that reply, so the next report finds it
        // gone.
        source->on_reply = [&] { EXPECT_EQ(service_->RemoveStatObject(source.get()), S_OK); };
        EXPECT_EQ(report(), S_OK);
        EXPECT_EQ(report(), E_UNEXPECTED);
        EXPECT_THAT(source->replies, ElementsAre("-1 0"));
        EXPECT_THAT(other->replies, IsEmpty());
    });
}

TEST_F(statistics, passive_sources_are_reported_together_once_a_day) {
    // The clock is moved on the frame by 600,000 ms, which is ten minutes.
    const auto pass_ten_minutes = [&] {
        on_frame([] { platform::set_tick64(platform::tick64() + 600'000); });
        for (int i = 0; i < 10; ++i) on_frame([] {}); // lets the timer fire
    };
    // Only "source" and "leaving" can appear in the report: one of the others has no name, and the
    // last has no record.
    const auto source = make_source("source"), nameless = make_source(""), failing = make_source("failing"),
               leaving = make_source("leaving");
    failing->has_record = false;
    // "leaving" gets its reply first and removes "source" meanwhile, so "source" must not be
    // called any more although its record was sent.
    leaving->on_reply = [&] { EXPECT_EQ(service_->RemovePassiveObject(source.get()), S_OK); };
    start();
    pass_ten_minutes(); // there is no source yet, so this does not count
    // The first round sends one report. The second starts the host again within the same day, so
    // nothing is due, which shows that the time of the last report outlives a restart. The sources
    // have to be added anew in each round.
    for (const bool due : {true, false}) {
        stop();
        start();
        for (const auto& added : {leaving, source, nameless, failing})
            EXPECT_EQ(service_->AddPassiveObject(added.get()), S_OK);
        pass_ten_minutes();
        on_frame([&] {
            EXPECT_THAT(agent_->sent->commands, SizeIs(due ? 1 : 0));
            if (!due) return;
            const std::string fields = stat_command::decode(agent_->first_packet()).fields;
            // The records are joined in one dictionary, each under the name of its source. The
            // keys are sorted, so "name" with the value "zu_stat" stands between "leaving" and
            // "source".
            EXPECT_THAT(fields,
                        testing::EndsWith("d7:leavingd4:name14:leaving_record5:valuei3ee4:name7:zu_stat"
                                          "6:sourced4:name13:source_record5:valuei3eee"));
            agent_->answer_record("d5:valuei4ee");
        });
    }
    EXPECT_THAT(leaving->replies, ElementsAre("0 4"));
    for (const auto& other : {source, nameless, failing}) EXPECT_THAT(other->replies, IsEmpty());
}

TEST_F(statistics, any_thread_may_call) {
    constexpr int rounds = 100;
    start();
    {
        std::vector<std::jthread> threads;
        // Each thread has a source of its own, as adding one twice would fail. The threads are
        // joined at the end of the block, before the commands are counted.
        for (int i = 0; i < 4; ++i)
            threads.emplace_back([&, source = make_source("source")] {
                for (int round = 0; round < rounds; ++round) {
                    report("module", "record");
                    EXPECT_EQ(service_->AddStatObject(source.get()), S_OK);
                    EXPECT_EQ(service_->ReportStatObject(report_id, source.get()), S_OK);
                    EXPECT_EQ(service_->RemoveStatObject(source.get()), S_OK);
                }
            });
    }
    // Each round sends two reports, one from report() and one for the source, so 4 threads with
    // 100 rounds make 800. Removing a source does not take back what it has sent.
    on_frame([&] { EXPECT_THAT(agent_->sent->commands, SizeIs(4 * 2 * rounds)); });
}

TEST_F(statistics, the_service_unloads_with_reports_under_way_and_then_refuses_calls) {
    start();
    const auto source = make_source("source");
    on_frame([&] {
        service_->AddStatObject(source.get());
        service_->AddPassiveObject(source.get());
        service_->ReportStatObject(report_id, source.get());
    });
    // This reference keeps the service object alive beyond the end of the host, so that it can be
    // called afterwards.
    const com_ptr<IZuStatistics> kept = service_;
    stop();
    EXPECT_FALSE(agent_->sent->is_open);
    EXPECT_THAT(source->replies, IsEmpty());
    // One reference is held by the test and one comes from this call. A higher count would mean
    // that a list or an open report still holds the source.
    EXPECT_EQ(source->AddRef(), 2); // the service has released it
    source->Release();
    EXPECT_EQ(kept->AddStatObject(source.get()), E_FAIL);
    // Unlike AddStatObject, this succeeds after the end, even with null pointers.
    EXPECT_EQ(kept->ReportData(0, nullptr, nullptr), S_OK);
}

} // namespace
} // namespace zu_stat
