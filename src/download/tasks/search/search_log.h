// What the client of a task reads about its search: numbered states, or whole texts if the settings ask for
// them (show_peer_id).
#pragma once

#include "download/hub_protocol/hub_info.h"
#include "download/tasks/records/connect_info.h"

namespace ferrant {

// `key` is what the hub is asked by.
void report_search_start(const task_event_channel& channel, const std::string& key);
void report_hub_failure(const task_event_channel& channel, const hub_failure& failure);
// There is only a text for this.
void describe_answer(const task_event_channel& channel, const hub_info& answer);

} // namespace ferrant
