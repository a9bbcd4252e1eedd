#pragma once

#include <functional>
#include <string>
#include <thread>

namespace sync_driver {

// Reads the standard input on a thread of its own, until the input ends or this object does.
class input_lines {
public:
    // `on_line` is called on that thread, with each line without its end.
    explicit input_lines(std::function<void(std::string)> on_line);
    ~input_lines();

private:
    void read_lines(const std::function<void(std::string)>& on_line) const;

    const int stop_; // an eventfd
    std::thread reader_;
};

} // namespace sync_driver
