#pragma once

#include "plugin_support/com/waiter_list.h"
#include "plugin_support/host_access/file_io_system.h"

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
    void wake_all() { waiters_.notify(); }

private:
    const plugin_support::file_io_system cache_ = plugin_support::module_file_io_system;
    IDataOutputEvents& listener_;
    plugin_support::waiter_list waiters_;
};

} // namespace ferrant
