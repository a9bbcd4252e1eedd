// What a dispatch pass does with servers without ranges. Each can only send its whole file, from the start,
// so it is never given a part: it either streams or rests.
#pragma once

#include "download/dispatcher/normal/dispatch_plan.h"
#include "download/dispatcher/normal/segment_map.h"

namespace wendle {

// Leaves each stream the next missing segment that it will have sent before anybody else could, so that the
// others work behind it. Pipes that lose all their work by this become idle.
void place_streams(segment_map& map, pipe_list& idle, const pass_inputs& task, std::uint32_t typical_speed);

// Ends the streams that lead to nothing, and begins one if it is needed or far outruns the `workers`: the
// pipes with ranges that have work after this pass.
void plan_streams(const segment_map& map, const pass_inputs& task, const pipe_list& workers,
                  bool may_end_streams, std::vector<assignment>& plan);

} // namespace wendle
