#pragma once

#include "download/dispatcher/progressive/general_dispatcher.h"

namespace wendle {

struct bt_file_list {
    plugin_support::range_list files;      // the bytes of each file in the task's data
    std::vector<std::uint32_t> priorities; // the indexes of those to fetch, in their order; empty for all
};

// Fetches the files of a BT task one after another.
class bt_progressive_dispatcher final : public general_dispatcher {
public:
    // The list may change between passes.
    bt_progressive_dispatcher(IErrorCorrect* error_correct, IUndownloadRangesGetter* undownload_ranges,
                              wrapper_manager& wrappers, const bt_file_list& list)
        : general_dispatcher(error_correct, undownload_ranges, wrappers, bt_strategy), list_(list) {}

private:
    plugin_support::range_list get_regions(std::uint64_t file_size) const override;

    const bt_file_list& list_;
};

} // namespace wendle
