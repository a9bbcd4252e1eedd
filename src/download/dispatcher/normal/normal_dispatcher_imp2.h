#pragma once

#include "download/dispatcher/dispatcher.h"
#include "download/dispatcher/normal/dispatch_plan.h"
#include "interfaces/com_ptr.h"
#include "interfaces/error_correct.h"
#include "interfaces/priority_ranges_getter.h"
#include "interfaces/undownload_ranges_getter.h"

namespace wendle {

class wrapper_manager;

// The range dispatcher for downloading at high speed: it decides which bytes each pipe of a task fetches
// next. Nothing is kept from one pass to the next, except for the ranges that the pipes themselves report.
class normal_dispatcher_imp2 final : public dispatcher {
public:
    // Reads the settings, and takes a reference to each of the three interfaces.
    normal_dispatcher_imp2(IErrorCorrect* error_correct, IPriorityRangesGetter* priority_ranges,
                           IUndownloadRangesGetter* undownload_ranges, wrapper_manager& wrappers,
                           bool dispatch_enabled);

    void dispatch_ranges(const plugin_support::range_queue& reassign_ranges) override;

private:
    // Asks the task for its ranges. What it fails to report stays empty.
    pass_inputs gather_task_ranges() const;

    const com_ptr<IErrorCorrect> error_correct_;
    const com_ptr<IPriorityRangesGetter> priority_ranges_;
    const com_ptr<IUndownloadRangesGetter> undownload_ranges_;
    wrapper_manager& wrappers_;
    const pass_rules rules_;
};

} // namespace wendle
