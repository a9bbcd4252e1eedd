#include "download/dispatcher/progressive/bt_progressive_dispatcher.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_list;

range_list bt_progressive_dispatcher::get_regions(std::uint64_t file_size) const {
    range_list chosen;
    for (const std::uint32_t index : list_.priorities)
        if (index < list_.files.size()) chosen.push_back(list_.files[index]);
    if (list_.priorities.empty()) chosen = list_.files;

    // A file is only known to be right when its last block is complete.
    for (range& file : chosen) {
        const std::uint64_t end = (file.end() + block_size() - 1) / block_size() * block_size();
        file = range::intersection(range::between(file.pos(), end), range(0, file_size));
    }
    std::erase_if(chosen, [](const range& file) { return file.length() == 0; });
    return chosen;
}

} // namespace wendle
