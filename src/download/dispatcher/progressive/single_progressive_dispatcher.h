#pragma once

#include "download/dispatcher/progressive/general_dispatcher.h"

namespace wendle {

// Fetches one file from the play position to its end, and then what lies before.
class single_progressive_dispatcher final : public general_dispatcher {
public:
    single_progressive_dispatcher(IErrorCorrect* error_correct, IUndownloadRangesGetter* undownload_ranges,
                                  wrapper_manager& wrappers)
        : general_dispatcher(error_correct, undownload_ranges, wrappers, single_file_strategy) {}

private:
    plugin_support::range_list get_regions(std::uint64_t file_size) const override {
        return {plugin_support::range(0, file_size)};
    }
};

} // namespace wendle
