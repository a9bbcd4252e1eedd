// Which of a download's sources names the file.
#pragma once

#include "download/tasks/naming/name_sources.h"

#include <span>
#include <string>

namespace ferrant {

struct choice_rules {
    bool created_by_cid;
    bool avoid_pictures; // the file is large, so a source named like a picture is probably disguised
};

// Returns the most reliable name that the sources offer, or an empty text if they offer none.
std::string choose_source_name(const name_source& origin, std::span<const name_source> others,
                               choice_rules rules);

} // namespace ferrant
