#pragma once

#include "download/dispatcher/statistics/dispatch_stat_record.h"
#include "interfaces/dispatcher/task_info_for_dispatcher.h"

#include <optional>

namespace wendle {

// Keeps one task's dispatch record, if a setting asks for it, and hands it over at the end: to the statistics
// server, to a file, or to both.
class task_statistics {
public:
    // Asks the task for its URL now, because the dispatcher may outlive it. Only ordinary tasks are recorded.
    explicit task_statistics(ITaskInfoForDispatcher& task);

    // Keeps the record from the server.
    void cancel_report() { is_reported_ = false; }
    // Adds a resource, which must still have its pipes.
    void add_resource(resource_wrapper& resource);
    void send(std::uint8_t link_rank) const;

private:
    bool is_reported_;
    std::string file_; // its path, or empty if none is wanted
    std::string url_;
    std::uint32_t start_; // tick
    std::optional<dispatch_stat_record> record_;
};

} // namespace wendle
