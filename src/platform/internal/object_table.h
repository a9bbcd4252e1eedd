// The table that maps handles to objects. Private to the platform layer.
#pragma once

#include "platform/error.h"
#include "platform/handle.h"

#include <memory>
#include <type_traits>
#include <typeinfo>

namespace platform {

class waitable;

// An object behind a handle. Its users hold references to it, so closing only invalidates the id.
class object {
public:
    virtual ~object() = default;

    // Called once, after the id has been invalidated, to abort pending work.
    virtual void on_close() {}

    virtual waitable* as_waitable() { return nullptr; }
};

// An object that can be waited for. Its descriptor is readable while it is signalled.
class waitable : public object {
public:
    waitable* as_waitable() final { return this; }

    virtual int descriptor() const = 0;

    // Returns true if the object is signalled; by default, if the descriptor is readable.
    virtual bool is_signalled() const;

    // Consumes the signal for a waiter and returns true if there was one. This clears an auto-reset event or
    // a timer, so only one of several waiters gets true.
    virtual bool take_signal() { return is_signalled(); }
};

handle add_object(std::shared_ptr<object> made);
std::shared_ptr<object> find_object(handle id);

// Returns the object as a T, or null. A dynamic_cast costs more than the rest of a look-up, so it is the last
// resort: declare classes that have handles final.
template <class T>
T* as(object& found) {
    if constexpr (std::is_same_v<T, waitable>)
        return found.as_waitable();
    else if constexpr (std::is_final_v<T>)
        return typeid(found) == typeid(T) ? static_cast<T*>(&found) : nullptr;
    else
        return dynamic_cast<T*>(&found);
}

// Returns the object with this id, or null with invalid_handle if there is none of this type.
template <class T>
std::shared_ptr<T> find(handle id) {
    if (std::shared_ptr<object> found = find_object(id))
        if (T* const wanted = as<T>(*found)) return {std::move(found), wanted};
    set_last_error(invalid_handle);
    return nullptr;
}

} // namespace platform
