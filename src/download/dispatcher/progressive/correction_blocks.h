#pragma once

#include "download/dispatcher/wrappers/data_pipe_wrapper.h"
#include "interfaces/dispatcher/error_correct.h"

namespace wendle {

// The blocks of a task that have failed their check, as they are during one pass. Each is needed as a whole
// from one source.
class correction_blocks {
public:
    // Blocks end with the file, also if the task has not cut them yet.
    correction_blocks(IErrorCorrect& task, std::uint64_t file_size);

    const plugin_support::range_list& blocks() const { return blocks_; }
    // Returns those that nobody has delivered yet. The others await their check.
    plugin_support::range_list get_missing() const;
    // Returns what the pipe's source has yet to deliver of a block, or an empty range if it must not.
    plugin_support::range rest_for(const data_pipe_wrapper& pipe, plugin_support::range block) const;

private:
    IErrorCorrect& task_;
    plugin_support::range_list blocks_; // sorted; they do not overlap
};

} // namespace wendle
