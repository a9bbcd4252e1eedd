// What stands behind the handles. For this layer's own sources only.
#pragma once

#include "platform/error.h"
#include "platform/handle.h"

#include <memory>
#include <type_traits>
#include <typeinfo>

namespace platform {

class waitable;

// An open object. Whoever works with one holds a reference to it, so closing only takes its id back.
class object {
public:
    virtual ~object() = default;

    // Called once, when its id has been taken back: ends what is still under way.
    virtual void on_close() {}

    virtual waitable* as_waitable() { return nullptr; }
};

// An object that can be waited for. Its descriptor is readable while it is signalled.
class waitable : public object {
public:
    waitable* as_waitable() final { return this; }

    virtual int descriptor() const = 0;

    // By default, whether the descriptor is readable.
    virtual bool is_signalled() const;

    // The same, asked by a waiter that it may let through. An event that resets itself, or a timer, is
    // cleared by it, so of several waiters only one gets true.
    virtual bool take_signal() { return is_signalled(); }
};

handle add_object(std::shared_ptr<object> made);
std::shared_ptr<object> find_object(handle id);

// The object as a T, or null. A dynamic_cast costs more than all the rest of a look-up, so it is only the
// last resort: give a class that has handles a final type.
template <class T>
T* as(object& found) {
    if constexpr (std::is_same_v<T, waitable>)
        return found.as_waitable();
    else if constexpr (std::is_final_v<T>)
        return typeid(found) == typeid(T) ? static_cast<T*>(&found) : nullptr;
    else
        return dynamic_cast<T*>(&found);
}

// The object behind an id, or null (with invalid_handle as the last error) when there is none of this type.
template <class T>
std::shared_ptr<T> find(handle id) {
    if (std::shared_ptr<object> found = find_object(id))
        if (T* const wanted = as<T>(*found)) return {std::move(found), wanted};
    set_last_error(invalid_handle);
    return nullptr;
}

} // namespace platform
