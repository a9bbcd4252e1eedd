// References to GLib's objects, and work for its main loop.
#pragma once

#include <functional>
#include <glib-object.h>
#include <memory>

namespace nautilus {

struct unreference {
    void operator()(void* object) const { g_object_unref(object); }
};
template <class T>
using object_ptr = std::unique_ptr<T, unreference>;

template <class T>
object_ptr<T> share(T* object) {
    return object_ptr<T>(static_cast<T*>(g_object_ref(object)));
}

// Runs an action that C code has called, which no exception may reach. Returns its result, or `otherwise`.
template <class Result, class Action>
Result guard(Result otherwise, Action&& action) {
    try {
        return action();
    } catch (...) { // memory has run out
        return otherwise;
    }
}

template <class Action>
void guard(Action&& action) {
    guard(0, [&] { return action(), 0; });
}

// Runs a task once, on the thread of Nautilus's main loop. Tasks of one priority keep their order.
inline void run_on_main_loop(std::function<void()> task, int priority = G_PRIORITY_DEFAULT) {
    using function = std::function<void()>;
    const auto run = [](void* task) -> gboolean {
        guard(*static_cast<function*>(task));
        return G_SOURCE_REMOVE;
    };
    const auto destroy = [](void* task) { delete static_cast<function*>(task); };
    g_idle_add_full(priority, run, new function(std::move(task)), destroy);
}

} // namespace nautilus
