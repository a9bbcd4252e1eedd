#pragma once

#include "framework/files/file_request_queue.h"
#include "plugin_support/base/thread.h"

#include <mutex>

namespace framework {

// The frame's thread for blocking file work: creating and resizing files, flushing them, and in port-less
// mode their transfers. It carries out one request at a time, in the order of file_request_queue, and posts
// every record that it has accepted back to the frame exactly once. It never calls a client.
class file_asyn_io_helper final : private plugin_support::thread {
public:
    // Starts the thread. Returns false if it cannot be created.
    bool start();

    // Waits for the running request. The queued ones are not carried out; they end with operation_aborted.
    void stop();

    // Marks the request's record as pending and queues it. Returns false, with the reason in last_error(), if
    // it cannot be queued; the record is then idle. Creations have no open file.
    bool queue_request(request_type type, platform::handle file, file_request request);

private:
    void run() override;
    void place(file_request request);
    std::optional<file_request> take_next();

    platform::unique_handle request_event_;
    std::mutex lock_;
    file_request_queue requests_; // guarded by lock_
};

} // namespace framework
