/*
 * Builds the statistics record of one task as a tree of named values. Each added resource is
 * described at once, from the state that it and its pipes have at that moment, and goes into the
 * list of used or of unused ones. `close` then puts both lists under the task's own data. It
 * changes nothing here, so the lists stay as they were.
 */
#include "download/dispatcher/statistics/dispatch_stat_record.h"

#include "download/dispatcher/wrappers/resource_wrapper.h"
#include "interfaces/servers/stat_object.h"
#include "plugin_support/url/url_for_log.h"

namespace wendle {
namespace {

using plugin_support::zu_data;

// The statistics server expects 32-bit values without a sign, so -1 becomes 4294967295.
void set_number(zu_data& record, std::string_view name, std::int32_t value) {
    record.set_value(name, static_cast<std::uint32_t>(value));
}

// Returns the address of the pipe's server, with its first octet lowest, or 0.
std::uint32_t ip_of(IDataPipe& pipe) {
    // A pipe that does not offer IStatObject leaves this empty, and the address then falls back to
    // 0.
    com_ptr<IZuData> data;
    if (const auto source = com_ptr(&pipe).as<IStatObject>()) source->GetData(data.out());
    return static_cast<std::uint32_t>(zu_data(data.get()).get_value("ip", 0));
}

// The byte count comes from the speed meter and covers all connections of the pipe; the counts and
// times come from its history.
zu_data describe(const data_pipe_wrapper& pipe) {
    const pipe_history& history = pipe.history();
    zu_data record;
    record.set_value("connect_cost", history.connect_time_sum);
    record.set_value("connect_count", history.connects);
    record.set_value("connect_fail_count", history.connect_failures);
    record.set_value("create_time", history.created);
    record.set_value("download_bytes", static_cast<std::int64_t>(pipe.speed().received_bytes()));
    record.set_value("idle_count", 0); // nothing counts it
    record.set_value("time_before_transfer", history.first_byte_time_sum);
    record.set_value("transfer_time", history.receive_time_sum);
    record.set_value("ip", ip_of(pipe.pipe()));
    return record;
}

// This is the whole entry of an unused resource and the beginning of a used one's.
zu_data describe_briefly(resource_wrapper& resource) {
    zu_data record;
    record.set_string("resource_id", plugin_support::url_for_log(resource.text()));
    set_number(record, "experience_speed", resource.speed_hint());
    set_number(record, "useable score", resource.usable_score());
    return record;
}

zu_data describe(resource_wrapper& resource) {
    // The list must be complete before it is put into the record below.
    zu_data_list pipes;
    for (const auto& pipe : resource.pipes()) pipes.append(describe(*pipe));
    zu_data record = describe_briefly(resource);
    record.set_value("abandon_flag", 0);
    record.set_value("is_abandoned", resource.resource().IsFailed() == S_OK);
    record.set_data("pipe_list", pipes.record());
    return record;
}

} // namespace

void zu_data_list::append(const zu_data& item) {
    // The old count is the name and the new one the total: the first item goes under "0" and sets
    // "count" to 1.
    record_.set_data(std::to_string(count_), item);
    record_.set_value("count", ++count_);
}

void dispatch_stat_record::add_resource(resource_wrapper& resource) {
    if (resource.has_made_pipe())
        used_.append(describe(resource));
    else
        unused_.append(describe_briefly(resource));
}

zu_data dispatch_stat_record::close(std::uint8_t link_rank, std::string_view url, std::uint32_t start) const {
    zu_data record;
    record.set_name("dispatch_stat");
    record.set_value("res_type", link_rank);
    record.set_string("task_url", url);
    record.set_value("task_start_time", start);
    record.set_data("unused_resource_list", unused_.record());
    record.set_data("used_resource_list", used_.record());
    record.set_data("abandoned_resource_list", zu_data_list().record()); // the server expects it
    return record;
}

} // namespace wendle
