#pragma once

#include "plugin_support/com/lock.h"

#include <utility>

namespace ferrant {

// A field that client threads and the frame thread share. It is only ever copied in or out as a whole, under
// the mutex of the record that it belongs to.
template <class T>
class guarded {
public:
    explicit guarded(plugin_support::mutex& lock, T value = {}) : lock_(lock), value_(std::move(value)) {}

    T get() const {
        const plugin_support::scoped_lock guard(lock_);
        return value_;
    }
    void set(T value) {
        const plugin_support::scoped_lock guard(lock_);
        value_ = std::move(value);
    }

private:
    plugin_support::mutex& lock_;
    T value_;
};

} // namespace ferrant
