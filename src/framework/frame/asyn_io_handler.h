#pragma once

#include "framework/devices/asyn_io_operation.h"

#include <mutex>

namespace framework {

// The base of the framework's own objects that make requests. It owns their records, so none is delivered to
// a handler that is gone: what is still pending then deletes itself when it returns. It is destroyed on the
// frame thread or when that has ended.
class asyn_io_handler : public asyn_io_handler_base {
public:
    explicit asyn_io_handler(asyn_io_manager& manager) : manager_(manager) {}
    asyn_io_handler(const asyn_io_handler&) = delete;
    asyn_io_handler& operator=(const asyn_io_handler&) = delete;

    // From any thread. Null when memory is short.
    asyn_io_operation* create_operation(std::uint32_t buffer_size);

    void release_operation(asyn_io_operation& operation); // which is one of this handler's
    void release_all_operations();

protected:
    ~asyn_io_handler() { release_all_operations(); }

    asyn_io_manager& manager_;

private:
    std::mutex lock_;
    std::vector<std::unique_ptr<asyn_io_operation>> operations_;
};

} // namespace framework
