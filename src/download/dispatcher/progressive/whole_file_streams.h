#pragma once

#include "download/dispatcher/progressive/progressive_pipe.h"

namespace wendle {

// Decides which of the pipes whose server has no ranges are to send their file. They can only do so from the
// start, so it pays where the other pipes would need longer for the rest, or cannot deliver it at all. The
// work of the others must be planned already.
void plan_whole_file_streams(const progressive_pipes& pipes, std::vector<dispatch_job>& jobs);

} // namespace wendle
