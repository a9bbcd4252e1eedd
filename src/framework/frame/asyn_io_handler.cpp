#include "framework/frame/asyn_io_handler.h"

#include "plugin_support/base/assertion.h"

#include <algorithm>

namespace framework {
namespace {

void release(std::unique_ptr<asyn_io_operation> operation) {
    if (operation->is_pending()) operation.release()->detach();
}

} // namespace

asyn_io_operation* asyn_io_handler::create_operation(std::uint32_t buffer_size) {
    try {
        auto created = std::make_unique<asyn_io_operation>(manager_, *this);
        if (buffer_size != 0 && !created->resize_buffer(buffer_size)) return nullptr;
        const std::scoped_lock guard(lock_);
        return operations_.emplace_back(std::move(created)).get();
    } catch (const std::bad_alloc&) {
        return nullptr;
    }
}

void asyn_io_handler::release_operation(asyn_io_operation& operation) {
    vorhelm_assert(operation.handler() == this);
    std::unique_ptr<asyn_io_operation> released;
    {
        const std::scoped_lock guard(lock_);
        const auto found =
            std::ranges::find(operations_, &operation, &std::unique_ptr<asyn_io_operation>::get);
        if (found == operations_.end()) return;
        released = std::move(*found);
        operations_.erase(found);
    }
    release(std::move(released));
}

void asyn_io_handler::release_all_operations() {
    std::vector<std::unique_ptr<asyn_io_operation>> released;
    {
        const std::scoped_lock guard(lock_);
        released.swap(operations_);
    }
    for (auto& operation : released) release(std::move(operation));
}

} // namespace framework
