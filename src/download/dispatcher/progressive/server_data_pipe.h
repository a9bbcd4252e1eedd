#pragma once

#include "download/dispatcher/progressive/progressive_pipe.h"

namespace wendle {

// A pipe to a server, which is asked for one range at a time.
class server_data_pipe final : public progressive_pipe {
public:
    using progressive_pipe::progressive_pipe;

    // Takes the next bytes in play order that no pipe has. Before it goes on to later ones, it takes over a
    // part of what a much slower pipe would be late with.
    bool request(dispatch_job& job) override;
    bool help(dispatch_job& job) override;

private:
    using entry_iterator = dispatch_range_queue::iterator;

    void take(dispatch_job& job, entry_iterator entry, plugin_support::range part);
    // Takes over so much of another pipe's part that both end together. A block, and what is too short, both
    // fetch; a slower pipe that does so already is replaced.
    void share(dispatch_range_queue& queue, entry_iterator entry, plugin_support::range part);
};

} // namespace wendle
