#pragma once

#include "download/dispatcher/dispatcher.h"
#include "download/dispatcher/normal/dispatch_plan.h"
#include "download/dispatcher/normal/rare_ranges.h"
#include "interfaces/com/com_ptr.h"
#include "interfaces/dispatcher/error_correct.h"
#include "interfaces/dispatcher/priority_ranges_getter.h"
#include "interfaces/dispatcher/undownload_ranges_getter.h"

namespace wendle {

class data_pipe_wrapper;
class wrapper_manager;

// The range dispatcher for downloading at high speed: it decides which bytes each pipe of a task fetches
// next. From one pass to the next it keeps only the rare ranges; all else comes from the task and the pipes.
class normal_dispatcher_imp2 : public dispatcher {
public:
    // Reads the settings, and takes a reference to each of the three interfaces.
    normal_dispatcher_imp2(IErrorCorrect* error_correct, IPriorityRangesGetter* priority_ranges,
                           IUndownloadRangesGetter* undownload_ranges, wrapper_manager& wrappers,
                           bool dispatch_enabled);

    void dispatch_ranges(const plugin_support::range_queue& reassign_ranges) override;

private:
    virtual rare_ranges::count_function count_owners() const { return count_owners_of_pieces; }

    // Asks the task for its ranges. What it fails to report stays empty.
    pass_inputs gather_task_ranges() const;
    pipe_snapshot snapshot_of(const data_pipe_wrapper& pipe) const;

    const com_ptr<IErrorCorrect> error_correct_;
    const com_ptr<IPriorityRangesGetter> priority_ranges_;
    const com_ptr<IUndownloadRangesGetter> undownload_ranges_;
    wrapper_manager& wrappers_;
    const pass_rules rules_;
    rare_ranges rare_ranges_;
};

} // namespace wendle
