/*
 * Weighs each announced size against the recorded one, the hub's state and whether files exist.
 * Judging also updates waiting_for_hub_, which decides whether files are held back.
 */
#include "download/tasks/data_file/size_judge.h"

#include "download/tasks/content_ids/hub_bcid_record.h"
#include "download/tasks/data_file/state_codes.h"
#include "plugin_support/host_access/setting.h"

namespace ferrant {

size_judge::size_judge(const task_information& info, const task_parameters& parameters)
    : info_(info), parameters_(parameters),
      wait_hub_filesize_(plugin_support::module_setting.get_int("p2sp_task", "wait_hub_filesize", 10240)) {}

size_verdict size_judge::judge(announcement announced, bool has_files, std::int32_t gcid_level) {
    const auto [size, is_page] = announced;
    const std::uint64_t current = info_.file_info_ptr()->get_file_size();
    // A confirmed gcid settles the size, so this comes before every other rule.
    if (uses_hub() && hub_done_ && gcid_level == gcid_confirmed && size != current)
        return size_verdict::refuse;

    const bool is_small =
        size == 0 || size < wait_hub_filesize_ || (is_page && size < parameters_.small_size_limit);
    // A task made from a content id doubts large sizes too, but these do not set waiting_for_hub_.
    const size_verdict verdict = compare(size, is_small || created_by_cid_, has_files);
    waiting_for_hub_ = is_small && verdict != size_verdict::refuse;
    if (verdict == size_verdict::wait && !created_by_cid_)
        report_state(info_.channel,
                     size != 0 ? file_state::small_size_waits_for_hub : file_state::no_size_waits_for_hub);
    if (verdict == size_verdict::changed && current != 0)
        report_state(info_.channel, file_state::size_has_changed);
    return verdict;
}

// The order matters: a doubtful size waits before it can be accepted. With 50000 recorded, files
// present and a limit of 10240, an announced 3000 is refused, while 60000 is a change unless data
// has started.
size_verdict size_judge::compare(std::uint64_t size, bool is_doubtful, bool has_files) const {
    using enum size_verdict;
    const std::uint64_t current = info_.file_info_ptr()->get_file_size();
    if (is_doubtful && !has_files && awaits_hub()) return wait;
    if (size == current || (current == 0 && !has_files)) return accept;
    if (is_doubtful) return refuse;
    return has_files && current != 0 && info_.is_data_started ? refuse : changed;
}

} // namespace ferrant
