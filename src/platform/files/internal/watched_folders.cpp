#include "platform/files/internal/watched_folders.h"

namespace platform {

const std::string* watched_folders::path_of(int watch) const {
    const auto found = places_.find(watch);
    return found == places_.end() ? nullptr : &found->second->first;
}

std::vector<int> watched_folders::place(int watch, std::string_view path) {
    if (const std::string* const known = path_of(watch); known && *known == path) return {};
    erase(watch); // first, since its old path may lie below the new one
    std::vector<int> replaced = remove(path);
    places_[watch] = watches_.emplace(path, watch).first;
    return replaced;
}

std::vector<int> watched_folders::remove(std::string_view path) {
    std::vector<int> removed;
    if (const auto top = watches_.find(path); top != watches_.end()) removed.push_back(top->second);
    const std::string below = std::string(path) + '\\';
    for (auto next = watches_.lower_bound(below); next != watches_.end() && next->first.starts_with(below);
         ++next)
        removed.push_back(next->second);
    for (const int watch : removed) erase(watch);
    return removed;
}

void watched_folders::erase(int watch) {
    const auto found = places_.find(watch);
    if (found == places_.end()) return;
    watches_.erase(found->second);
    places_.erase(found);
}

} // namespace platform
