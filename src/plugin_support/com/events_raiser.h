#pragma once

#include "interfaces/com/com_ptr.h"
#include "plugin_support/com/lock.h"

#include <algorithm>
#include <new>
#include <vector>

namespace plugin_support {

// An object's event sinks, in the order in which they were advised. Events are raised on a copy of the list,
// outside the lock, so a callback may advise and unadvise: a sink added then gets the next event, and one
// removed then still gets the current one.
template <class I>
class CEventsRaiser {
public:
    HRESULT Advise(I* sink) {
        if (!sink) return E_INVALIDARG;
        const scoped_lock guard(lock_);
        if (std::ranges::find(sinks_, sink, &com_ptr<I>::get) != sinks_.end()) return E_UNEXPECTED;
        try {
            sinks_.emplace_back(sink);
        } catch (const std::bad_alloc&) {
            return E_FAIL;
        }
        return S_OK;
    }

    HRESULT Unadvise(I* sink) {
        com_ptr<I> removed; // released after unlocking
        const scoped_lock guard(lock_);
        const auto found = std::ranges::find(sinks_, sink, &com_ptr<I>::get);
        if (found == sinks_.end()) return E_UNEXPECTED;
        removed = std::move(*found);
        sinks_.erase(found);
        return S_OK;
    }

protected:
    ~CEventsRaiser() = default;

    // Calls a method on every sink and ignores the results: raise(&ISettingEvents::OnIntChanged, ...).
    template <class... Parameters, class... Arguments>
    void raise(HRESULT (I::*event)(Parameters...), const Arguments&... arguments) {
        if (const com_ptr<I> only = only_sink()) // the usual case needs no allocation
            (only.get()->*event)(arguments...);
        else
            for (const com_ptr<I>& sink : sinks()) (sink.get()->*event)(arguments...);
    }

    std::vector<com_ptr<I>> sinks() {
        const scoped_lock guard(lock_);
        return sinks_;
    }

private:
    // Returns null unless there is exactly one sink.
    com_ptr<I> only_sink() {
        const scoped_lock guard(lock_);
        return sinks_.size() == 1 ? sinks_.front() : nullptr;
    }

    std::vector<com_ptr<I>> sinks_;
    mutex lock_;
};

} // namespace plugin_support
