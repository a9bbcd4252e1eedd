#pragma once

#include "download/tasks/range_types.h"
#include "interfaces/com/com_ptr.h"
#include "interfaces/dispatcher/dispatcher_bridge.h"
#include "interfaces/dispatcher/download_dispatcher.h"

#include <optional>
#include <vector>

namespace ferrant {

// Holds the range dispatcher of one task. Frame thread only.
class dispatcher_bridge {
public:
    explicit dispatcher_bridge(IDispatcherBridge& bridge) : bridge_(&bridge) {}

    IDispatcherBridge* get() const { return bridge_.get(); }
    IDispatcherBridge* operator->() const { return get(); }

    // Returns the resources that it knows, with a reference each.
    std::vector<com_ptr<IResource>> get_resources() const;
    // Closes every pipe. Releasing the dispatcher would not, while a client still holds it.
    void remove_all_resources() const;

    HRESULT dispatch_ranges(const range_queue& ranges) const;
    // Returns bytes per second; 0 until the speed has been measured.
    std::int32_t get_download_speed() const;

private:
    com_ptr<IDispatcherBridge> bridge_;
};

// Asks the host's dispatcher service for a task's dispatcher. Returns nothing if it cannot be created.
std::optional<dispatcher_bridge> create_dispatcher_bridge(IErrorCorrect& error_correct,
                                                          IPriorityRangesGetter& priority_ranges,
                                                          IUndownloadRangesGetter& undownload_ranges,
                                                          ITaskInfoForDispatcher& task_info);

} // namespace ferrant
