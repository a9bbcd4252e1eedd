/*
 * Sets and clears the CID and GCID of a task, each with the flag that says whether it holds.
 * reset_ids gives the state at the start, and verify_content_ids replaces it with ids calculated
 * from the finished data.
 */
#include "download/tasks/engine/task_ids.h"

#include "platform/debug_text.h"
#include "plugin_support/base/exceptions.h"

namespace ferrant {

using plugin_support::url_record;

bool is_mms(const url_record& url) {
    return url.protocol() == plugin_support::protocol_mms || url.protocol() == plugin_support::protocol_mmst;
}

void set_ids_from_url(task_information& info, const url_record& url) {
    const std::string text = url.to_string();
    info.cid = info.gcid = sha1_buffer(text.data(), text.size());
    info.is_tcid_ok = info.is_gcid_ok = true;
}

void reset_ids(task_information& info, const url_record& origin) {
    if (is_mms(origin)) return set_ids_from_url(info, origin);
    info.cid = info.gcid = {};
    info.is_tcid_ok = info.is_gcid_ok = false;
}

bool verify_content_ids(task_information& info, const task_parameters& parameters, data_file_manager& files) {
    const url_record origin = parameters.url.get();
    info.origin_bytes = files.record().ranges.total_of(origin.to_normalized_string_no_user());
    // The GCID is set before the CID is tried, so it stays set even when the CID cannot be read
    // and the result is false.
    info.gcid = files.calc_gcid();
    info.is_gcid_ok = true;
    // An MMS task returns before the CID is touched, and so keeps the one that reset_ids made from
    // its URL.
    if (is_mms(origin)) return true;
    try {
        info.cid = calc_cid_of_path(files.record().data_path, info.file_info_ptr()->get_file_size());
        info.is_tcid_ok = true;
        return true;
    } catch (const plugin_support::file_exception& failure) {
        platform::write_debug_text("cannot read the CID of " + files.record().data_path + ": " +
                                   failure.what());
        info.error.error_code = error_cannot_continue;
        return false;
    }
}

} // namespace ferrant
