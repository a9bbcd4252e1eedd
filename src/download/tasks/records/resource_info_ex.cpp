#include "download/tasks/records/resource_info_ex.h"

#include "plugin_support/base/assertion.h"

#include <algorithm>

namespace ferrant {

using plugin_support::scoped_lock;

std::uint32_t resource_info_ex::add(std::string url) {
    const scoped_lock guard(lock_);
    entries_.push_back({.url = std::move(url)});
    return size() - 1;
}

resource_entry resource_info_ex::get(std::uint32_t index) const {
    const scoped_lock guard(lock_);
    return entries_[checked(index)];
}

std::uint32_t resource_info_ex::size() const {
    const scoped_lock guard(lock_);
    return static_cast<std::uint32_t>(entries_.size());
}

void resource_info_ex::set_state(std::uint32_t index, std::int32_t state) {
    const scoped_lock guard(lock_);
    entries_[checked(index)].state = state;
}

void resource_info_ex::add_bytes(std::uint32_t index, std::uint64_t received, std::uint64_t second) {
    const scoped_lock guard(lock_);
    resource_entry& entry = entries_[checked(index)];
    entry.received_bytes += received;
    entry.second_bytes += second;
    totals_ += {received, second};
}

void resource_info_ex::raise_peak(std::uint32_t index, std::uint32_t connections) {
    const scoped_lock guard(lock_);
    std::uint32_t& peak = entries_[checked(index)].connection_peak;
    peak = std::max(peak, connections);
}

resource_info_ex::totals resource_info_ex::get_totals() const {
    const scoped_lock guard(lock_);
    return totals_;
}

std::uint32_t resource_info_ex::count_downloading() const {
    const scoped_lock guard(lock_);
    return static_cast<std::uint32_t>(
        std::ranges::count(entries_, p2sp_resource::DOWNLOADING, &resource_entry::state));
}

std::size_t resource_info_ex::checked(std::uint32_t index) const {
    const std::size_t sum_res_count = entries_.size();
    vorhelm_assert(index < sum_res_count);
    return index;
}

} // namespace ferrant
