/*
 * Converts the set of sent changes to text and back. The text is the root version in decimal, then
 * for each change a semicolon and the hex of its key, one type byte and the old content id.
 */
#include "sync_engine/state/stores/sent_changes.h"

#include "sync_engine/base/numbers.h"
#include "sync_engine/base/split.h"

namespace halvesta {

std::string sent_changes_to_text(const sent_changes& changes, std::int32_t root_version) {
    std::string text = std::to_string(root_version);
    for (const auto& [key, held] : changes)
        text += ';' + hex_encode(key.bytes()) + hex_encode(&held.dir, 1) + hex_encode(held.old_gcid);
    return text;
}

sent_changes sent_changes_from_text(std::string_view text, std::int32_t root_version) {
    std::vector<std::string> items;
    split_string_untrimmed(text, ';', items);
    sent_changes changes;
    if (items.empty() || items[0] != std::to_string(root_version)) return changes;
    for (std::size_t i = 1; i < items.size(); ++i) {
        const std::string bytes = hex_decode(items[i]);
        // The type byte must follow the key. An item that ends right after that byte is kept, with
        // an empty content id.
        if (bytes.size() <= path_key::size) continue;
        changes.emplace(path_key::from_bytes(std::string_view(bytes).substr(0, path_key::size)),
                        pending_details{.old_gcid = bytes.substr(path_key::size + 1),
                                        .dir = static_cast<dir_flag>(bytes[path_key::size])});
    }
    return changes;
}

} // namespace halvesta
