#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/servers/stat_object.h"

#include <memory>
#include <string_view>
#include <vector>

namespace zu_stat {

// A source that was added to the statistics service. Reports hold it too, and it becomes null when the source
// is removed, so that none of them calls it any more.
using added_source = std::shared_ptr<com_ptr<IStatObject>>;

// Receives the server's reply to one report.
struct report_receivers {
    guid report_id{};
    std::vector<added_source> sources;

    // Passes the reply to all sources that are still added. `result` is not 0 if there is no reply. The
    // sources may remove themselves and others.
    void deliver(std::int32_t result, std::string_view reply) const;
};

} // namespace zu_stat
