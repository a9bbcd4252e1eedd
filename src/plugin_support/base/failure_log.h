#pragma once

#include "platform/debug_text.h"

#include <set>
#include <string>

namespace plugin_support {

// Logs why something that is retried has failed, each reason once until it succeeds.
class failure_log {
public:
    explicit failure_log(std::string subject) : subject_(std::move(subject)) {}

    void note_failure(const std::string& reason) {
        if (logged_.insert(reason).second) platform::write_debug_text(subject_ + " has failed: " + reason);
    }
    void note_success() { logged_.clear(); }

private:
    const std::string subject_;
    std::set<std::string> logged_;
};

} // namespace plugin_support
