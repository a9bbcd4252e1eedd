#pragma once

#include "plugin_support/host_access/stat_data.h"

namespace framework {

// The average request, connect and look-up times since the frame started.
class connect_statistics {
public:
    void add_request(std::uint64_t milliseconds) { request_time_.add(milliseconds); } // until it succeeded
    void add_connect(std::uint64_t milliseconds) { connect_time_.add(milliseconds); }
    void add_lookup(std::uint64_t milliseconds) { lookup_time_.add(milliseconds); }

    // Stores this run's averages, and their means with those of earlier runs.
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
