#include "download/dispatcher/wrappers/pipe_ranges.h"

#include "plugin_support/ranges/list_setters.h"

namespace wendle {

using plugin_support::CRangesSetter;
using plugin_support::range;

pipe_ranges pipe_ranges::read_from(IDataPipe& pipe, std::uint64_t file_size) {
    pipe_ranges found;
    CRangesSetter can_download(&found.can_download);
    CRangesSetter assigned(&found.assigned);
    pipe.GetCanDownloadRanges(&can_download);
    pipe.GetRanges(&assigned);
    found.partial_source = pipe.IsPartialSource() == S_OK;
    // A server is asked for one range at a time, so the later ones are free for other pipes.
    if (!found.partial_source && found.assigned.ranges().size() > 1) found.assigned.ranges().resize(1);
    end_at_file_size(found.can_download, file_size);
    end_at_file_size(found.assigned, file_size);

    found.held = pipe.IsHeld() == S_OK;
    found.ready = pipe.SupportsRanges() == S_OK;
    pipe.GetPosition(&found.pipe_position);
    return found;
}

void end_at_file_size(plugin_support::range_queue& ranges, std::uint64_t file_size) {
    if (ranges.ranges().empty()) return;
    range& last = ranges.ranges().back();
    if (last.end() == range::open && last.pos() < file_size) last = range::between(last.pos(), file_size);
}

} // namespace wendle
