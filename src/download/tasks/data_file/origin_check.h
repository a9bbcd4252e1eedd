#pragma once

#include "download/tasks/content_ids/content_id.h"
#include "download/tasks/data_file/engine_messages.h"
#include "plugin_support/host_access/setting.h"

#include <map>
#include <optional>

namespace ferrant {

// Finds out whether the origin serves the same bytes each time, by comparing every copy of a block from it
// with the first.
class origin_check {
public:
    // Sets the URL of the origin. An empty one switches the check off.
    void set_check_source(std::string url) { source_ = std::move(url); }

    // Notes a whole block from a source. Returns the origin's status if it is a repeated one from there.
    std::optional<std::int32_t> note_block(std::string_view url, std::uint32_t index,
                                           const content_id& bcid) {
        if (source_.empty() || url != source_) return std::nullopt;
        const auto [first, is_new] = first_copies_.try_emplace(index, bcid);
        if (is_new) return std::nullopt;
        return plugin_support::module_setting.get_int(
            "orig_status", "origin_stable_status", first->second == bcid ? origin_stable : origin_unstable);
    }

private:
    std::string source_;
    std::map<std::uint32_t, content_id> first_copies_;
};

} // namespace ferrant
