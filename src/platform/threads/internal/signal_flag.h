// The waitable state of events and threads. Private to the platform layer.
#pragma once

#include "platform/internal/descriptor.h"
#include "platform/internal/object_table.h"

#include <atomic>

namespace platform {

// A flag that can be waited for. The atomic answers polls; the descriptor wakes sleepers. They agree except
// during a call: set() stores the atomic first, clear() reads the descriptor's count first.
class signal_flag : public waitable {
public:
    explicit signal_flag(unique_descriptor wake) : wake_(std::move(wake)) {}

    // Creates the eventfd for a new flag. Returns an empty descriptor with last_error() set on failure.
    static unique_descriptor make_descriptor();

    int descriptor() const override { return wake_.get(); }
    bool is_signalled() const override { return set_; }

    void set();
    bool clear(); // returns true if it was set; only one of several concurrent callers gets true

private:
    std::atomic<bool> set_{false};
    unique_descriptor wake_;
};

} // namespace platform
