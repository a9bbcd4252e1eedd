#include "sync_engine/session/dispatcher/session_statistics.h"

#include "interfaces/servers/zu_statistics.h"
#include "platform/threads/clock.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/machine/product_key.h"

namespace halvesta {
namespace {

using plugin_support::zu_data;

void report_record(const zu_data& record) {
    constexpr std::string_view module = "halvesta_stat";
    const com_ptr<IZuStatistics> service = plugin_support::query_service<IZuStatistics>();
    if (service && record.get()) service->ReportData(module.size(), module.data(), record.get());
}

void report_login_stat() {
    zu_data record;
    record.set_name("login_st");
    record.set_string("Channel", plugin_support::read_channel());
    report_record(record);
}

} // namespace

session_statistics::session_statistics(const account_session& session, persist_pipe& link)
    : session_(session), link_(link) {
    for (stat_counter_map* counters : {&event_counters, &upload_counters, &download_counters})
        counters->clear();
}

void session_statistics::report_login(const login_round& round) {
    report_login_stat();
    report_session_stat(std::exchange(has_logged_in_, true) ? reason::later_login : reason::first_login,
                        &round);
}

void session_statistics::report_periodically() {
    report_session_stat(reason::timer);
    flush_statistics(reason::timer);
    report_ping_stat(reason::timer);
}

void session_statistics::report_statistics(const zu_data& record, bool flush) {
    report_record(record);
    if (!flush) return;
    flush_statistics(reason::program);
    report_session_stat(reason::program);
    report_ping_stat(reason::program);
}

// Moves the counters into a new record. Returns nothing if nothing was counted.
std::optional<zu_data> session_statistics::take_counters(const char* name, stat_counter_map& counters,
                                                         reason why) const {
    if (counters.empty()) return std::nullopt;
    zu_data record;
    record.set_name(name);
    record.set_string("userid", std::to_string(session_.user_id()));
    record.set_string("rpt_time", std::to_string(static_cast<int>(why)));
    record.set_string("tick", std::to_string(platform::tick()));
    for (const auto& [key, count] : counters) record.set_value(key, static_cast<std::int64_t>(count));
    counters.clear();
    return record;
}

void session_statistics::report_session_stat(reason why, const login_round* round) const {
    constexpr std::uint32_t not_measured = UINT32_MAX;
    std::optional<zu_data> record = take_counters("protocol_st_2", event_counters, why);
    if (!record) return;
    record->set_string("gs_tick", std::to_string(round ? round->getstring_duration : not_measured));
    record->set_string("lg_tick", std::to_string(round ? round->login_duration : not_measured));
    report_record(*record);
}

void session_statistics::flush_statistics(reason why) const {
    if (const auto record = take_counters("up_st", upload_counters, why)) report_record(*record);
    if (const auto record = take_counters("down_st", download_counters, why)) report_record(*record);
}

void session_statistics::report_ping_stat(reason why) const {
    zu_data record;
    link_.report_statistics(record);
    link_.clear_statistics();
    record.set_string("rpt_time", std::to_string(static_cast<int>(why)));
    report_record(record);
}

} // namespace halvesta
