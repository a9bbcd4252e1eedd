#pragma once

#include "download/tasks/records/task_information.h"
#include "download/tasks/records/task_parameters.h"

namespace ferrant {

enum class size_verdict {
    accept = 0,
    changed = 1, // accepted in place of another size: the engine resets the files
    refuse = 2,  // the engine drops the pipe
    wait = 3,    // the engine holds the pipe until the hub has answered
};

// Decides what becomes of the file sizes that pipes announce. Error pages are small, so a small size is not
// believed before the hub has answered, and never replaces another. The same holds for every size of a task
// that was made from a content id.
class size_judge {
public:
    struct announcement {
        std::uint64_t size; // 0: the source does not know it
        bool is_page;       // the response looks like a web page
    };

    size_judge(const task_information& info, const task_parameters& parameters);

    // Returns the verdict, and reports a wait or a change on the task's channel. `has_files` is also true
    // while their creation is pending. It does not change the file information.
    size_verdict judge(announcement announced, bool has_files, std::int32_t gcid_level);

    // Returns true if the last size announced was a small one, and was not refused.
    bool is_waiting_for_hub() const { return waiting_for_hub_; }
    // Returns true while no file is to be created for that size.
    bool holds_files_back() const { return waiting_for_hub_ && awaits_hub(); }

    void set_hub_done() { hub_done_ = true; }
    void set_created_by_cid() { created_by_cid_ = true; }
    bool is_created_by_cid() const { return created_by_cid_; }

private:
    bool uses_hub() const { return parameters_.mode != resource_mode::origin_only; }
    bool awaits_hub() const { return uses_hub() && !hub_done_; }
    size_verdict compare(std::uint64_t size, bool is_doubtful, bool has_files) const;

    const task_information& info_;
    const task_parameters& parameters_;
    const std::uint32_t wait_hub_filesize_; // sizes below it are small
    bool waiting_for_hub_ = false;
    bool hub_done_ = false;
    bool created_by_cid_ = false;
};

} // namespace ferrant
