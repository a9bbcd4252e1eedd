// What events and threads are to those who wait for them. For this layer's own sources only.
#pragma once

#include "platform/internal/descriptor.h"
#include "platform/internal/object_table.h"

#include <atomic>

namespace platform {

// Set or clear. The flag answers whoever only asks; the descriptor wakes whoever sleeps. They agree whenever
// no thread is at work on them: setting stores the flag first, clearing takes the descriptor's count first.
class signal_flag : public waitable {
public:
    explicit signal_flag(unique_descriptor wake) : wake_(std::move(wake)) {}

    // What a new flag rests on; empty, with the reason in last_error(), when there is none to be had.
    static unique_descriptor make_descriptor();

    int descriptor() const override { return wake_.get(); }
    bool is_signalled() const override { return set_; }

    void set();
    bool clear(); // whether it was set: of several threads that clear it only one gets true

private:
    std::atomic<bool> set_{false};
    unique_descriptor wake_;
};

} // namespace platform
