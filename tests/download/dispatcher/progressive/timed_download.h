#pragma once

#include "download/dispatcher/dispatcher_test.h"
#include "download/dispatcher/normal/simulated_download.h"
#include "support/fast_clock.h"

namespace wendle {

// A download through a real bridge from several servers, in simulated time. The pipes act as HTTP pipes do: a
// request names one range, and leaving a body early costs the connection. The file's blocks are checked.
class timed_download {
public:
    static constexpr std::int32_t high_speed = 0, play_mode = 1;

    // Each link is the only one to its source. The first leads to the origin.
    timed_download(std::uint64_t file_size, std::uint64_t block_size,
                   const std::vector<simulated_link>& links, std::int32_t mode = play_mode);
    ~timed_download();

    // Runs until the file is complete, and then returns true, or until the clock shows `deadline`.
    bool run_until(std::uint64_t deadline);
    void set_mode(std::int32_t mode) { bridge_->SetDispatchMode(mode, true); }
    // Starts a reader that takes `rate` bytes per second from here on, if they are there.
    void play_from(std::uint64_t position, std::uint64_t rate = 0);

    std::uint64_t now() const { return now_; } // ms since the start
    std::uint64_t received_twice() const;
    const std::vector<std::uint64_t>& requests() const { return requests_; } // their first bytes
    std::uint64_t reader_waited() const { return reader_.waited; }           // ms

private:
    class checked_task;
    struct connection;
    struct reader {
        std::uint64_t position = 0;
        std::uint64_t rate = 0;
        std::uint64_t waited = 0;
    };

    void advance(fake_pipe& pipe, const simulated_link& link);
    void request(connection& line, range wanted, const simulated_link& link);
    void read();

    const fast_clock stopped_{0}; // but for the steps of run_until
    const std::uint64_t start_tick_ = platform::tick64();
    std::uint64_t now_ = 0;
    const std::vector<simulated_link> links_;
    const com_ptr<checked_task> task_;
    com_ptr<dispatcher_bridge_imp> bridge_;
    std::vector<com_ptr<fake_resource>> sources_; // one for each link
    std::map<fake_pipe*, connection> connections_;
    std::vector<std::uint64_t> requests_;
    reader reader_;
};

} // namespace wendle
