/*
 * Ranks what the sources say by how far each can be relied on. An origin that has answered wins
 * outright; otherwise its URL, the best of the other sources that have answered and finally names
 * with a listed extension are tried in turn. The names are returned as they came in, so the caller
 * cleans them beforehand.
 */
#include "download/tasks/naming/source_choice.h"

#include "plugin_support/files/temp_filename.h"
#include "plugin_support/host_access/back_agent.h"
#include "plugin_support/text/text_tools.h"

#include <algorithm>
#include <tuple>

namespace ferrant {
namespace {

using plugin_support::get_file_ext_lower;
using plugin_support::is_back_agent_listed_ext;

const std::string& origin_candidate(const name_source& origin) {
    // Before the origin answers, its URL's name is preferred, unless only the other name has a
    // listed extension.
    const bool prefers_file_name = origin.size != 0 || (!is_back_agent_listed_ext(origin.url_file_name) &&
                                                        is_back_agent_listed_ext(origin.file_name));
    return prefers_file_name ? origin.file_name : origin.url_file_name;
}

// Returns true if `a` names the file better than `b`. Both have answered.
bool better_name_source(const name_source& a, const name_source& b, const std::string& origin_extension) {
    const auto merits = [&](const name_source& source) {
        const bool listed = is_back_agent_listed_ext(source.file_name);
        // Tuples compare from left to right, so a later merit counts only if all earlier ones are
        // equal. A working source of 1 MB beats a failed one of 5 GB.
        return std::tuple(!source.has_failed, listed,
                          listed && get_file_ext_lower(source.file_name) == origin_extension,
                          plugin_support::string_has_multibyte_chars(source.file_name), source.size);
    };
    return merits(a) > merits(b);
}

// Returns the best of the sources that have answered, or null.
const name_source* best_source(std::span<const name_source> sources, const std::string& origin_extension,
                               bool avoid_pictures) {
    const name_source* best = nullptr;
    for (const name_source& source : sources) {
        if (source.size == 0 || source.file_name.empty()) continue;
        if (avoid_pictures && source.file_name.find(".jpg") != std::string::npos) continue;
        // On a tie the earlier source stays, so the store's order decides.
        if (!best || better_name_source(source, *best, origin_extension)) best = &source;
    }
    return best;
}

} // namespace

std::string choose_source_name(const name_source& origin, std::span<const name_source> others,
                               choice_rules rules) {
    const std::string& from_origin = origin_candidate(origin);
    if (origin.size != 0 && !from_origin.empty()) return from_origin;
    // For a task created by CID this shortcut is skipped, and other sources that have answered
    // come before the origin's URL.
    if (!rules.created_by_cid && is_back_agent_listed_ext(origin.url_file_name)) return origin.url_file_name;
    if (const name_source* best = best_source(others, get_file_ext_lower(from_origin), rules.avoid_pictures))
        return best->file_name;
    if (is_back_agent_listed_ext(from_origin)) return from_origin;
    // What is left here has not answered, has no name or was passed over as a picture, so a listed
    // extension is the only evidence.
    const auto listed = std::ranges::find_if(others, is_back_agent_listed_ext, &name_source::file_name);
    return listed != others.end() ? listed->file_name : origin.url_file_name;
}

} // namespace ferrant
