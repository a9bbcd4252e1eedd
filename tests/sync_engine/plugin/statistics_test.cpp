#include "sync_engine/plugin/engine_test.h"
#include "sync_engine/plugin/statistics_service.h"

namespace {

using testing::ElementsAre;
using testing::Property;

auto named(const char* name) {
    return Property(&reported_record::name, name);
}

class statistics : public engine_test {
protected:
    // Has to come before whatever reports, or the host may load the real service instead.
    void register_service() { host_->RegisterObject(IZuStatistics::iid, service_stand_in_.get()); }
    std::vector<reported_record> reported() {
        settle();
        return service_stand_in_->take();
    }
    void report_own_record(bool flush) {
        com_ptr<IZuData> record;
        host_->CreateObject(CLSID_ZuData, IZuData::iid, record.out_void());
        record->SetName(plugin_support::STRING_EX("own"));
        const statistics_holder holder{.record = record.get()};
        EXPECT_EQ(engine_->ReportStatistics(&holder, flush), S_OK);
    }

private:
    const com_ptr<statistics_service> service_stand_in_ = platform::make_object<statistics_service>();
};

TEST_F(statistics, a_log_in_reports_its_channel_and_what_led_up_to_it) {
    register_service();
    start_host();
    sign_up();
    set_switches("login error 10211 x2");
    for (int i = 0; i < 2; ++i) {
        engine_->Login(u"anna", u"secret");
        EXPECT_EQ(log_->next_result(), "result 1");
    }
    log_in();
    auto records = reported();
    ASSERT_THAT(records, ElementsAre(named("login_st"), named("protocol_st_2")));
    EXPECT_EQ(records[0].text("Channel"), "10001");
    EXPECT_EQ(records[1].text("rpt_time"), "0");
    EXPECT_NE(std::stoull(records[1].text("userid")), 0u);
    EXPECT_LE(std::stoul(records[1].text("gs_tick")) + std::stoul(records[1].text("lg_tick")), 20'000u);
    EXPECT_EQ(records[1].number("324_10211"), 2);
    // Three Login calls, two of them refused, give 3 here and 2 above. The single log-in of the
    // next round gives 1 and 0, so a report clears the counters.
    EXPECT_EQ(records[1].number("32301"), 3);

    log_in();
    records = reported();
    ASSERT_EQ(records.size(), 2u);
    EXPECT_EQ(records[1].text("rpt_time"), "1");
    EXPECT_EQ(records[1].number("324_10211"), 0);
    EXPECT_EQ(records[1].number("32301"), 1);
}

TEST_F(statistics, the_timer_and_the_program_ask_for_reports) {
    set("ping_timer_setting_timeout", "86399990");
    register_service();
    start_host();
    start_syncing();
    // Throws away the records of the log-in, so that the next take holds only those of the timer.
    reported();

    // The ping period set above is 10 ms short of 24 hours, so these 15 minutes reach the
    // statistics timer but no ping of the ping timer.
    pass(900'000);
    auto records = reported();
    ASSERT_THAT(records, ElementsAre(named("protocol_st_2"), named("st_udp_ping")));
    EXPECT_EQ(records[0].text("rpt_time"), "2");
    // No log-in led up to this report; the field holds 2^32 - 1 in place of a duration.
    EXPECT_EQ(records[0].text("gs_tick"), "4294967295");
    EXPECT_EQ(records[0].number("32501"), 2);
    EXPECT_EQ(records[1].text("rpt_time"), "2");
    EXPECT_EQ(std::to_string(records[1].number("userid")), records[0].text("userid"));

    report_own_record(false);
    // Without the flush, only the program's own record is passed on.
    EXPECT_THAT(reported(), ElementsAre(named("own")));
    report_own_record(true); // nothing was counted since the timer
    records = reported();
    ASSERT_THAT(records, ElementsAre(named("own"), named("st_udp_ping")));
    // The report number goes on from the 2 of the timer's report.
    EXPECT_EQ(records[1].text("rpt_time"), "3");
}

TEST_F(statistics, counters_are_cleared_although_there_is_no_service) {
    // An object of another kind, so that the host does not load the real service.
    host_->RegisterObject(IZuStatistics::iid, host_service<ISetting>().get());
    start_host();
    sign_up();
    log_in();
    host_->UnregisterObject(IZuStatistics::iid);
    register_service();
    report_own_record(true);
    // There is no "protocol_st_2", so what the log-in counted was cleared even though nobody took
    // the report.
    EXPECT_THAT(reported(), ElementsAre(named("own"), named("st_udp_ping")));
}

} // namespace
