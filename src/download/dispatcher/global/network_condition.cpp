/*
 * Turns reported samples into a score, which the two flags compare with fixed thresholds, and into
 * a delay of 500 ms per congested sample.
 */
#include "download/dispatcher/global/network_condition.h"

#include "plugin_support/host_access/stat_data.h"

#include <algorithm>

namespace wendle {
namespace {

constexpr std::string_view section = "network_condition";
constexpr std::string_view key = "autonomous_lan";
constexpr std::uint32_t delay_per_sample = 500; // ms

} // namespace

std::int64_t network_condition::get_autonomous_lan() {
    return plugin_support::module_stat_data.get_int64(section, key, 0);
}

void network_condition::poll() {
    if (!poll_clock_.due()) return;
    poll_clock_.touch();

    const std::int64_t sample = get_autonomous_lan();
    // Resetting the value makes each report count once; without a new one, the next poll shifts in
    // a 0.
    plugin_support::module_stat_data.set_int64(section, key, 0);
    std::shift_left(lan_history_.begin(), lan_history_.end(), 1);
    lan_history_.back() = sample == 1 || sample == 2 ? static_cast<std::uint8_t>(sample) : 0;

    score_ = 0;
    std::uint32_t weight = 0;
    // Weights run from 1 to 10: three newest samples of 1 give 10 + 9 + 8 = 27, and a fourth makes
    // 34, which is moderate.
    for (const std::uint8_t past : lan_history_) score_ += past * ++weight;
}

std::uint32_t network_condition::lan_delay() const {
    const auto congested = std::ranges::count_if(lan_history_, [](std::uint8_t past) { return past != 0; });
    return delay_per_sample * static_cast<std::uint32_t>(congested);
}

} // namespace wendle
