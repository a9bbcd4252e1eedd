#include "download/dispatcher/progressive/correction_blocks.h"

#include "download/dispatcher/block_deliveries.h"
#include "download/dispatcher/wrappers/resource_wrapper.h"
#include "plugin_support/ranges/list_setters.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

correction_blocks::correction_blocks(IErrorCorrect& task, std::uint64_t file_size) : task_(task) {
    range_queue reported; // the setter keeps the blocks as they are, without merging them
    plugin_support::CRangesSetter setter(&reported);
    task.GetCorrectingRanges(&setter);
    std::ranges::sort(reported.ranges());
    for (const range& each : reported.ranges()) {
        const range block = range::intersection(each, range(0, file_size));
        const bool overlaps = !blocks_.empty() && block.pos() < blocks_.back().end();
        if (block.length() != 0 && !overlaps) blocks_.push_back(block);
    }
}

range_list correction_blocks::get_missing() const {
    range_list missing;
    std::ranges::copy_if(blocks_, std::back_inserter(missing), [this](const range& block) {
        return std::ranges::none_of(get_deliveries(task_, block),
                                    [&](const delivery& each) { return each.ranges.contains(block); });
    });
    return missing;
}

range correction_blocks::rest_for(const data_pipe_wrapper& pipe, range block) const {
    std::int32_t allowed = 0;
    task_.CheckCorrectPipe(block.pos(), block.length(), &pipe.pipe(), &allowed);
    if (!allowed || !pipe.ranges().can_download.contains(block)) return {0, 0};
    range_queue rest = block;
    for (const delivery& each : get_deliveries(task_, block))
        if (each.source == pipe.resource().text()) rest.subtract(each.ranges);
    return rest.ranges().empty() ? range(0, 0) : rest.span();
}

} // namespace wendle
