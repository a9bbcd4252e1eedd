#pragma once

#include "download/dispatcher/progressive/dispatch_job.h"

#include <memory>

namespace wendle {

// What play mode keeps for one pipe beside its wrapper. How much a pipe is given at a time depends on its
// kind.
class progressive_pipe {
public:
    // Makes a peer_data_pipe or a server_data_pipe.
    static std::unique_ptr<progressive_pipe> make(data_pipe_wrapper& wrapper);
    explicit progressive_pipe(data_pipe_wrapper& wrapper) : wrapper_(&wrapper) {}
    virtual ~progressive_pipe() = default;

    data_pipe_wrapper& wrapper() const { return *wrapper_; }
    // Returns true if it can be told what to fetch.
    bool is_ready() const;
    // Returns true if it has had work for 5 seconds and has brought nothing. Nobody should wait for it.
    bool is_silent() const;
    std::uint64_t speed() const; // bytes per second; 0 while it is unknown
    // Returns the milliseconds that it needs for so many bytes, or unknown_time.
    std::uint64_t time_for(std::uint64_t length) const;
    // Returns the milliseconds until it has fetched what is planned of these bytes.
    std::uint64_t time_left(plugin_support::range bytes) const;

    // Plans work from the job, unless enough is planned already. Returns false if there is none for the pipe.
    virtual bool request(dispatch_job& job) = 0;
    // Plans to share what another pipe would be busy with for the longest. Returns false if it cannot.
    virtual bool help(dispatch_job&) { return false; }

    plugin_support::range_queue planned; // what the pipe is to fetch after the current pass
    bool has_plan() const { return !planned.ranges().empty(); }
    // Tells the pipe, if that is not what it is fetching.
    void carry_out();

private:
    const com_ptr<data_pipe_wrapper> wrapper_;
    std::uint64_t sent_elsewhere_ = 0; // tick at which it was last given another next byte
};

using progressive_pipes = std::vector<progressive_pipe*>;

} // namespace wendle
