#pragma once

#include "interfaces/data_output_events.h"
#include "plugin_support/host_access/file_io_system.h"

#include <deque>

namespace ferrant {

// The pipes of one download that wait for room in the disk cache. They are not referenced. While any waits,
// the cache knows `listener`, whose OnWritable must call wake_all.
class output_waiters {
public:
    explicit output_waiters(IDataOutputEvents& listener) : listener_(listener) {}
    ~output_waiters();

    bool is_cache_full() const { return cache_ && !cache_->CanAcceptData(); }

    void add(IDataOutputEvents* waiter);
    void remove(IDataOutputEvents* waiter);
    // Calls every waiter once, in order. During its call a waiter may wait again, and may remove any other.
    void wake_all();

private:
    const plugin_support::file_io_system cache_ = plugin_support::module_file_io_system;
    IDataOutputEvents& listener_;
    std::deque<IDataOutputEvents*> waiting_;
    std::deque<IDataOutputEvents*> waking_; // taken out by wake_all and not called yet
};

} // namespace ferrant
