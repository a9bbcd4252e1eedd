#pragma once

#include "framework/devices/asyn_io_operation.h"

#include <mutex>

namespace framework {

// Base class of the framework's internal objects that start requests. It owns their records, so no completion
// reaches a destroyed handler: a record that is still pending is detached and deletes itself when it
// completes. Destroy it on the frame thread, or after that thread has ended.
class asyn_io_handler : public asyn_io_handler_base {
public:
    explicit asyn_io_handler(asyn_io_manager& manager) : manager_(manager) {}
    asyn_io_handler(const asyn_io_handler&) = delete;
    asyn_io_handler& operator=(const asyn_io_handler&) = delete;

    // Returns a new record, or null if memory is exhausted. Thread-safe.
    asyn_io_operation* create_operation(std::uint32_t buffer_size);

    // Deletes one of this handler's records, or detaches it if it is pending.
    void release_operation(asyn_io_operation& operation);
    void release_all_operations();

protected:
    ~asyn_io_handler() { release_all_operations(); }

    asyn_io_manager& manager_;

private:
    std::mutex lock_;
    std::vector<std::unique_ptr<asyn_io_operation>> operations_;
};

} // namespace framework
