#pragma once

#include "download/dispatcher/speed/pipe_speed_sampler.h"
#include "simulated_file.h"

namespace wendle {

// How one connection of a simulated download behaves. Times are in milliseconds.
struct simulated_link {
    std::uint32_t speed; // bytes per second
    std::uint32_t round_trip = 20;
    std::uint64_t breaks_after = 0;            // bytes of each connection; 0 for never
    int source = 0;                            // the server that it leads to
    std::uint64_t stalls_after = 0;            // like breaks_after, but the connection only falls silent
    std::uint64_t dies_at = ~std::uint64_t{0}; // the server ends for good
    std::uint32_t lies_every = 0;              // every how many blocks one is wrong; 0 for none
    bool has_ranges = true;
};

// A download in simulated time, with real dispatch passes. Its pipes act as HTTP pipes do: a request names
// one range, and leaving a body early costs the connection. A pass runs whenever a pipe asks for work, and
// every two seconds.
class simulated_download {
public:
    // Time advances by `step` milliseconds at once.
    simulated_download(simulated_file file, const std::vector<simulated_link>& links, std::uint32_t step = 5);

    // Starts anew with another file, while the pipes keep their ranges.
    void change_file(simulated_file file) { file_ = std::move(file); }
    // Runs until no byte is missing, and then returns true, or until the clock shows `deadline`.
    bool run_until(std::uint64_t deadline);

    std::uint64_t now() const { return now_; }
    std::uint64_t received_twice() const { return file_.received_twice(); }
    std::uint32_t requests() const { return requests_; }
    // Returns how long before now the pipe that ended first received its last byte.
    std::uint64_t longest_idle_end() const;

private:
    struct pipe {
        simulated_link link;
        bool open = false; // its connection has stood since it last broke
        bool answered_without_ranges = false;
        std::uint64_t waits_until = 0;    // for a connection or an answer
        plugin_support::range work{0, 0}; // what remains of its assignment
        plugin_support::range body{0, 0}; // what remains of the answer
        std::uint64_t connection_bytes = 0;
        std::uint64_t first_data = 0; // of the connection
        std::uint64_t last_data = 0;
        std::uint64_t silent_since = 0;
        pipe_speed_sampler sampler{5};
        bool sampling = false;
        std::optional<std::uint32_t> speed; // as last measured
    };

    std::uint64_t bytes_per_step(const simulated_link& link) const {
        return std::uint64_t{link.speed} * step_ / 1000;
    }
    void advance(pipe& each);
    void receive(pipe& each);
    void request(pipe& each);
    void reopen(pipe& each, std::uint64_t wait);
    void measure(pipe& each);
    void run_pass(const plugin_support::range_queue& reassign = {});

    const std::uint32_t step_;
    simulated_file file_;
    std::vector<pipe> pipes_;
    std::uint64_t now_ = 0;
    std::uint32_t requests_ = 0;
};

} // namespace wendle
