#include "download/tasks/search/search_log.h"

#include "download/tasks/engine/engine_states.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/text/hex.h"

namespace ferrant {
namespace {

void report(const task_event_channel& channel, engine_state line, const std::string& text) {
    if (plugin_support::show_peer_id)
        channel.add_text(line.level, text, {});
    else
        report_state(channel, line);
}

std::string describe(const char* name, const std::optional<content_id>& id) {
    return std::string(", ") + name + ' ' +
           (id ? plugin_support::bytes20_to_hex_upper(id->data()) : "unknown");
}

} // namespace

void report_search_start(const task_event_channel& channel, const std::string& key) {
    report(channel, state::search_started, "Searching for sources by " + key);
}

void report_hub_failure(const task_event_channel& channel, const hub_failure& failure) {
    report(channel, state::hub_has_failed,
           std::string("The search has failed and will be repeated: the hub ") +
               (failure.has_answer ? "has refused" : "could not be reached"));
}

void describe_answer(const task_event_channel& channel, const hub_info& answer) {
    if (!plugin_support::show_peer_id) return;
    channel.add_text(line_level::warning,
                     "The hub has answered: " + std::to_string(answer.file_size) + " bytes" +
                         describe("CID", answer.cid) + describe("GCID", answer.gcid) + " of level " +
                         std::to_string(answer.gcid_level) + ", " + std::to_string(answer.bcids.size()) +
                         " BCIDs, CDN threshold " + std::to_string(answer.peers.cdn_threshold) +
                         ", link rank " + std::to_string(answer.link_rank),
                     {});
}

} // namespace ferrant
