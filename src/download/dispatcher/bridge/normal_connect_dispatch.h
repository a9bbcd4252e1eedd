#pragma once

#include "download/dispatcher/wrappers/wrapper_manager.h"

namespace wendle {

// Decides how many pipes each resource of a task has. It opens new pipes itself; a failed one it only makes
// wait, and the global dispatcher opens it when its retry is due.
class normal_connect_dispatch {
public:
    explicit normal_connect_dispatch(wrapper_manager& wrappers) : wrappers_(wrappers) {}

    // Updates the pipes' speeds, removes those that are hopeless or not needed, and opens new ones for the
    // `missing` bytes. While the file's size is unknown no resource gets a second pipe.
    void step(std::uint64_t missing, bool size_known);

    // Returns true if the last step found room for more resources, and before the first.
    bool needs_more_resources() const { return needs_more_resources_; }

private:
    wrapper_manager& wrappers_;
    bool needs_more_resources_ = true;
};

} // namespace wendle
