#include "download/tasks/records/file_information.h"

#include "download/tasks/content_ids/content_id.h"

namespace ferrant {

using plugin_support::scoped_lock;

std::string file_information::get_full_path() const {
    const scoped_lock guard(lock_);
    return get_folder() + get_file_name();
}

range_queue file_information::get_received() const {
    const scoped_lock guard(lock_);
    return received_;
}

void file_information::set_received(range_queue ranges) {
    const scoped_lock guard(lock_);
    received_ = std::move(ranges);
}

void file_information::add_received(const range_queue& ranges) {
    const scoped_lock guard(lock_);
    received_.add_ranges(ranges.ranges());
}

void file_information::remove_received(const range_queue& ranges) {
    const scoped_lock guard(lock_);
    received_.remove_ranges(ranges.ranges());
}

std::uint64_t file_information::received_length() const {
    const scoped_lock guard(lock_);
    return is_size_known() ? received_.total_length() : 0;
}

bool file_information::is_complete() const {
    const scoped_lock guard(lock_);
    return is_size_known() && received_.contains(range(0, get_file_size()));
}

bool file_information::holds_cid_samples() const {
    const scoped_lock guard(lock_);
    return is_size_known() && cid_ranges_covered(get_file_size(), received_);
}

} // namespace ferrant
