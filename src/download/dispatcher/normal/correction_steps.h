// The steps by which a dispatch pass has wrong blocks fetched again. A block counts only when one source has
// delivered all of it, so pipes of several sources may be at the same one, but no two of one source. Like the
// steps for servers, these take the pipes that got work out of `idle`.
#pragma once

#include "download/dispatcher/normal/dispatch_plan.h"
#include "download/dispatcher/normal/segment_map.h"

namespace wendle {

// Gives each block that nobody is fetching to the pipe that would complete it first. A server gets the blocks
// behind it too, as far as it has its share and soon returns for more.
void begin_corrections(segment_map& map, pipe_list& idle, const pass_inputs& task);

// Lets idle pipes join, at the blocks that will take longest, those that are there already. Beyond `limit`
// pipes of a kind, a faster one takes the place of the slowest.
void speed_up_corrections(segment_map& map, pipe_list& idle, const pass_inputs& task, std::size_t limit);

} // namespace wendle
