// Keeps the user's Norvek from running twice.
#pragma once

#include "platform/handle.h"

#include <string_view>

namespace client {

// Decides when it is created whether another Norvek of this user runs already. If not, it keeps others from
// starting until it is destroyed. A restarted program counts as the first in any case. Throws a start_failure
// if the user's data folder cannot be written.
class single_instance {
public:
    explicit single_instance(std::string_view arguments);

    bool is_first() const { return is_first_; }

private:
    const platform::unique_handle name_;
    const bool is_first_;
};

// Ends a running Norvek of this user that was built earlier or elsewhere, as by "Quit" but without a
// question. Returns when it has ended.
void end_older_program();

// Tells the running Norvek that the user has started it again.
void show_running_program();

} // namespace client
