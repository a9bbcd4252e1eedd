#pragma once

#include "interfaces/tasks/p2sp_events.h"
#include "platform/com/com_object.h"
#include "plugin_support/com/events_raiser.h"

namespace ferrant {

// Passes the starts and ends of all tasks on to the sinks of the download service, one notice at a time.
class service_events final : public platform::com_object<IP2spEvents>,
                             public plugin_support::CEventsRaiser<IP2spEvents> {
public:
    HRESULT OnTaskStarted(IP2spTask* task) override { return pass_on(&IP2spEvents::OnTaskStarted, task); }
    HRESULT OnTaskEvent(IP2spTask* task, std::int32_t type) override {
        return pass_on(&IP2spEvents::OnTaskEvent, task, type);
    }

    void release_sinks() {
        for (const com_ptr<IP2spEvents>& sink : sinks()) Unadvise(sink.get());
    }

private:
    template <class... Event>
    HRESULT pass_on(const Event&... event) {
        const plugin_support::scoped_lock guard(com_object::lock_);
        return platform::catch_bad_alloc([&] { raise(event...); });
    }
};

} // namespace ferrant
