// What stands behind the handles. For this layer's own sources only.
#pragma once

#include "platform/handle.h"

#include <memory>

namespace platform {

// An open object. Whoever works with one holds a reference to it, so closing only takes its id back.
class object {
public:
    virtual ~object() = default;

    // Called once, when its id has been taken back: ends what is still under way.
    virtual void on_close() {}
};

// An object that can be waited for. Its descriptor is readable while it is signalled.
class waitable : public object {
public:
    virtual int descriptor() const = 0;

    // By default, whether the descriptor is readable.
    virtual bool is_signalled() const;

    // The same, asked by a waiter that it may let through. An event that resets itself, or a timer, is
    // cleared by it, so of several waiters only one gets true.
    virtual bool take_signal() { return is_signalled(); }
};

handle add_object(std::shared_ptr<object> made);
std::shared_ptr<object> find_object(handle id);

// The object behind an id, or null (with invalid_handle as the last error) when there is none of this type.
template <class T>
std::shared_ptr<T> find(handle id);

} // namespace platform

#include "platform/error.h"

template <class T>
std::shared_ptr<T> platform::find(handle id) {
    auto found = std::dynamic_pointer_cast<T>(find_object(id));
    if (!found) set_last_error(invalid_handle);
    return found;
}
