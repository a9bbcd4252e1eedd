#pragma once

#include "download/dispatcher/dispatcher.h"
#include "download/dispatcher/progressive/progressive_pipe.h"
#include "interfaces/dispatcher/undownload_ranges_getter.h"

#include <map>

namespace wendle {

class wrapper_manager;

// The range dispatcher for playing a file while it is downloaded: pipes fetch in play order. A derived class
// divides the file into jobs, of which later ones get the pipes that an earlier one has no work for.
//
// A pass first asks the task and the pipes, then plans, and only then calls the pipes, for they may call
// back.
class general_dispatcher : public dispatcher {
public:
    // Every pass looks anew at what each pipe is doing, so it does not matter which ranges are named.
    void dispatch_ranges(const plugin_support::range_queue& ranges) final;
    void set_play_position(std::uint64_t position) final;

protected:
    general_dispatcher(IErrorCorrect* error_correct, IUndownloadRangesGetter* undownload_ranges,
                       wrapper_manager& wrappers, const progressive_strategy& strategy);

    std::uint64_t block_size() const; // of the task; 1 while it has none
    // Returns the regions to fetch, in their order, of a file whose size is known.
    virtual plugin_support::range_list get_regions(std::uint64_t file_size) const = 0;

private:
    // Returns the pipes, the fastest first. Each plans to go on with what it is fetching.
    progressive_pipes update_pipes();
    void update_jobs(std::uint64_t file_size);

    void plan(const progressive_pipes& pipes, const plugin_support::range_queue& missing,
              const correction_blocks& corrections);
    void fill_jobs(plugin_support::range_queue missing, const correction_blocks& corrections);
    void give_work(progressive_pipes pipes);
    // If no pipe was free to fetch the first needed byte, has the fastest one leave its work for it.
    void hurry_first_byte(const progressive_pipes& pipes);

    const com_ptr<IErrorCorrect> error_correct_;
    const com_ptr<IUndownloadRangesGetter> undownload_ranges_;
    wrapper_manager& wrappers_;
    const progressive_strategy& strategy_;

    std::uint64_t play_position_ = 0;
    std::vector<dispatch_job> jobs_; // none while the file's size is unknown
    std::map<data_pipe_wrapper*, std::unique_ptr<progressive_pipe>> pipes_;
};

} // namespace wendle
