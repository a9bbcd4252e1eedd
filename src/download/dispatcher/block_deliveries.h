#pragma once

#include "interfaces/dispatcher/error_correct.h"
#include "plugin_support/ranges/range_queue.h"

#include <string>

namespace wendle {

// What one source has delivered of a block under correction.
struct delivery {
    std::string source; // the text of its resource
    plugin_support::range_queue ranges;
};

// Asks the task engine.
std::vector<delivery> get_deliveries(IErrorCorrect& task, plugin_support::range block);

} // namespace wendle
