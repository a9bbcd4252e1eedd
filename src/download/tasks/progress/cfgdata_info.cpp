#include "download/tasks/progress/cfgdata_info.h"

namespace ferrant {

void range_maps::subtract_all(const range_queue& ranges) {
    for (auto& [url, delivered] : by_url) delivered.remove_ranges(ranges.ranges());
    downloaded.remove_ranges(ranges.ranges());
}

range_queue range_maps::keep_only(std::string_view url) {
    range_queue removed;
    for (const auto& [other, delivered] : by_url)
        if (other != url) removed.unite(delivered);
    std::erase_if(by_url, [&](const auto& entry) { return entry.first != url; });
    downloaded.subtract(removed);
    return removed;
}

std::uint64_t range_maps::total_of(std::string_view url) const {
    const auto found = by_url.find(url);
    return found != by_url.end() ? found->second.total_length() : 0;
}

std::vector<std::pair<std::string, std::uint64_t>> range_maps::url_totals() const {
    std::vector<std::pair<std::string, std::uint64_t>> totals;
    for (const auto& [url, delivered] : by_url) totals.emplace_back(url, delivered.total_length());
    return totals;
}

std::vector<std::string> range_maps::urls_overlapping(const range_queue& ranges) const {
    std::vector<std::string> urls;
    for (const range& r : ranges.ranges())
        for (const auto& [url, delivered] : by_url)
            if (delivered.intersects(r)) urls.push_back(url);
    return urls;
}

} // namespace ferrant
