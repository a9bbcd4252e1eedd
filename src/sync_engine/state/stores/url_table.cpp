#include "sync_engine/state/stores/url_table.h"

#include "sync_engine/base/numbers.h"
#include "sync_engine/base/text.h"

namespace halvesta {

void url_table::load(const string_map& values) {
    constexpr std::string_view prefix = FileCacheSqlite::url_key_prefix;
    for (const auto& [key, url] : values) {
        if (!starts_with_ascii(key, prefix, /*case_sensitive=*/false)) continue;
        std::int32_t index;
        if (string_to_int(key.substr(prefix.size()), index))
            urls_[static_cast<std::uint8_t>(index)] = url;
        else
            urls_.try_emplace(0, url); // never in place of the URL that is stored as number 0
    }
}

std::int32_t url_table::index_of(std::string_view url, FileCacheSqlite& store) {
    if (url.empty()) return no_index;
    for (const auto& [index, known] : urls_)
        if (known == url) return index;
    const std::int32_t next = urls_.empty() ? 0 : urls_.rbegin()->first + 1;
    if (next > max_index || !store.add_url(static_cast<std::uint8_t>(next), url)) return no_index;
    urls_.emplace(next, url);
    return next;
}

std::string url_table::url_of(std::uint8_t index) const {
    const auto found = urls_.find(index);
    return found != urls_.end() ? found->second : std::string();
}

} // namespace halvesta
