// The CID and the GCID of a task. Those of an MMS stream, whose bytes differ from one download to the next,
// are the digest of its URL.
#pragma once

#include "download/tasks/data_file/data_file_manager.h"

namespace ferrant {

bool is_mms(const plugin_support::url_record& url);
void set_ids_from_url(task_information& info, const plugin_support::url_record& url);
// Leaves the task with the ids that it has before any byte has come.
void reset_ids(task_information& info, const plugin_support::url_record& origin);

// Calculates the ids of a complete download, and counts the origin's share of it. Returns false, and sets the
// task's error code, if the data file cannot be read.
bool verify_content_ids(task_information& info, const task_parameters& parameters, data_file_manager& files);

} // namespace ferrant
