#pragma once

#include "sync_engine/state/stores/filecache.h"

namespace halvesta {

// The URLs that journal rows name by an index of 8 bits. An index keeps its URL for ever.
class url_table {
public:
    static constexpr std::int32_t no_index = -1;
    static constexpr std::int32_t max_index = 254; // in 8 bits, 255 cannot be told from no_index

    // Takes the URLs from the store's values.
    void load(const string_map& values);

    // Returns the URL's index, adding a new URL to the store first. Returns no_index if the URL is empty, the
    // table is full or the store fails.
    std::int32_t index_of(std::string_view url, FileCacheSqlite& store);
    // Returns the URL, or an empty text for an unknown index.
    std::string url_of(std::uint8_t index) const;

private:
    std::map<std::uint8_t, std::string> urls_;
};

} // namespace halvesta
