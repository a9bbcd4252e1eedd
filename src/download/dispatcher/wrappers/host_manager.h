#pragma once

#include <cstdint>
#include <map>
#include <string>

namespace wendle {

// Counts the pipes of all tasks by the name of their host. Frame thread only.
class host_manager {
public:
    static host_manager& instance();

    std::int32_t count(const std::string& host) const;
    // Returns how many more `max_pipe_on_same_host` allows.
    std::int32_t remaining(const std::string& host) const;
    void add(const std::string& host) { ++counts_[host]; }
    void release(const std::string& host);

private:
    std::map<std::string, std::int32_t> counts_; // none is 0
};

} // namespace wendle
