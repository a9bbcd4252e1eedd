#pragma once

#include "download/dispatcher/progressive/progressive_pipe.h"

namespace wendle {

// A pipe to a peer, which may have only parts of the file, and is asked for several ranges at a time.
class peer_data_pipe final : public progressive_pipe {
public:
    using progressive_pipe::progressive_pipe;

    // Takes from the window what no pipe has, until the pipe has enough for a while.
    bool request(dispatch_job& job) override;

private:
    void adjust_expected_length(std::uint32_t unit);

    std::uint64_t expected_length_ = 16 * 1024; // follows the speed, but falls by one unit at a time
    std::uint64_t last_adjust_ = 0;             // tick
};

} // namespace wendle
