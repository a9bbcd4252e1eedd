#pragma once

#include "plugin_support/host_access/zu_data.h"

namespace wendle {

class resource_wrapper;

// Numbered records, under "0", "1" and so on, with their number under "count".
class zu_data_list {
public:
    zu_data_list() { record_.set_value("count", 0); }
    // Appends a copy.
    void append(const plugin_support::zu_data& item);
    const plugin_support::zu_data& record() const { return record_; }

private:
    plugin_support::zu_data record_;
    std::int64_t count_ = 0;
};

// How one task has used its resources and their pipes, in the host's form of a statistics record.
class dispatch_stat_record {
public:
    // Adds a resource with the pipes that it has now.
    void add_resource(resource_wrapper& resource);

    // Returns the whole record. The tick is that of the task's start.
    plugin_support::zu_data close(std::uint8_t link_rank, std::string_view url, std::uint32_t start) const;

private:
    zu_data_list used_;
    zu_data_list unused_; // the resources that never had a pipe of their own
};

} // namespace wendle
