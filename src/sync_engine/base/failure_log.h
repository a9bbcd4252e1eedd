#pragma once

#include "platform/debug_text.h"

#include <string>

namespace halvesta {

// Logs why something that is retried has failed, but not the same reason twice in a row.
class failure_log {
public:
    explicit failure_log(std::string subject) : subject_(std::move(subject)) {}

    void note_failure(const std::string& reason) {
        if (reason != last_reason_) platform::write_debug_text(subject_ + " has failed: " + reason);
        last_reason_ = reason;
    }
    void note_success() { last_reason_.clear(); }

private:
    const std::string subject_;
    std::string last_reason_;
};

} // namespace halvesta
