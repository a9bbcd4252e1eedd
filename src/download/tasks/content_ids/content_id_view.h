// Content ids as interfaces pass them: 20 bytes for each, or no text for none.
#pragma once

#include "download/tasks/content_ids/content_id.h"
#include "interfaces/com/tag_string.h"

#include <algorithm>
#include <vector>

namespace ferrant {

inline tagSTRING view_of(const content_id& id) {
    return {sizeof id, reinterpret_cast<const char*>(id.data())};
}
inline tagSTRING view_of(const std::optional<content_id>& id) {
    return id ? view_of(*id) : tagSTRING();
}
inline tagSTRING view_of(const std::vector<content_id>& ids) {
    return {static_cast<std::uint32_t>(ids.size() * sizeof(content_id)),
            reinterpret_cast<const char*>(ids.data())};
}
inline std::optional<content_id> read_content_id(tagSTRING text) {
    content_id id;
    if (text.length != id.size()) return std::nullopt;
    std::copy_n(text.data, id.size(), id.begin());
    return id;
}

} // namespace ferrant
