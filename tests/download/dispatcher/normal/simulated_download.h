#pragma once

#include "download/dispatcher/normal/dispatch_plan.h"

namespace wendle {

// How one connection of a simulated download behaves. Times are in milliseconds.
struct simulated_link {
    std::uint32_t speed; // bytes per second
    std::uint32_t round_trip = 20;
    std::uint64_t breaks_after = 0; // bytes of each connection; 0 for never
};

// A download in simulated time, with real dispatch passes. Its pipes act as HTTP pipes do: a request names
// one range, and leaving a body early costs the connection. A pass runs whenever a pipe asks for work, and
// every two seconds.
class simulated_download {
public:
    // Time advances by `step` milliseconds at once.
    simulated_download(std::uint64_t file_size, const std::vector<simulated_link>& links,
                       std::uint32_t step = 5);

    // Marks bytes as present from the start.
    void set_downloaded(const plugin_support::range_queue& bytes) { missing_.subtract(bytes); }
    // Starts anew with another size, while the pipes keep their ranges.
    void change_size(std::uint64_t file_size);
    // Runs until no byte is missing, and then returns true, or until the clock shows `deadline`.
    bool run_until(std::uint64_t deadline);

    std::uint64_t now() const { return now_; }
    std::uint64_t received_twice() const { return received_twice_; }
    std::uint32_t requests() const { return requests_; }
    // Returns how long before now the pipe that ended first received its last byte.
    std::uint64_t longest_idle_end() const;

private:
    struct pipe {
        simulated_link link;
        bool open = false;                // its connection has stood since it last broke
        std::uint64_t waits_until = 0;    // for a connection or an answer
        plugin_support::range work{0, 0}; // what remains of its assignment
        plugin_support::range body{0, 0}; // what remains of the answer
        std::uint64_t connection_bytes = 0;
        std::uint64_t receiving_time = 0;
        std::uint64_t last_data = 0;
    };

    void advance(pipe& each);
    void receive(pipe& each);
    void request(pipe& each);
    void run_pass();

    const std::uint32_t step_;
    std::uint64_t file_size_;
    plugin_support::range_queue missing_;
    std::vector<pipe> pipes_;
    std::uint64_t now_ = 0;
    std::uint64_t received_twice_ = 0;
    std::uint32_t requests_ = 0;
};

} // namespace wendle
