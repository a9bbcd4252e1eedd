#pragma once

#include "plugin_support/host_access/stat_data.h"

namespace framework {

// How long things took on average since the frame was started.
class connect_statistics {
public:
    void add_request(std::uint64_t milliseconds) { request_time_.add(milliseconds); } // up to its success
    void add_connect(std::uint64_t milliseconds) { connect_time_.add(milliseconds); }
    void add_lookup(std::uint64_t milliseconds) { lookup_time_.add(milliseconds); }

    // Leaves the averages, and what they make of those of earlier runs, in the store.
    void save(const plugin_support::stat_data& store) const;

private:
    struct average {
        std::uint64_t total = 0;
        std::uint64_t count = 0;

        void add(std::uint64_t milliseconds) {
            total += milliseconds;
            ++count;
        }
        void save(const plugin_support::stat_data& store, const char* name) const;
    };

    average request_time_;
    average connect_time_;
    average lookup_time_;
};

} // namespace framework
