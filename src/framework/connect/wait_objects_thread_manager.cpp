#include "framework/connect/wait_objects_thread_manager.h"

namespace framework {

wait_objects_thread_manager::~wait_objects_thread_manager() {
    threads_.clear();
    for (auto& [event, left] : notices_) release(std::move(left));
}

wait_objects_thread* wait_objects_thread_manager::free_thread() {
    for (wait_objects_thread& thread : threads_)
        if (!thread.is_full()) return &thread;
    wait_objects_thread& made = threads_.emplace_back(static_cast<i_wait_objects_thread_notify&>(*this));
    if (made.start()) return &made;
    threads_.pop_back();
    return nullptr;
}

bool wait_objects_thread_manager::add(platform::handle event, std::int64_t priority) {
    wait_objects_thread* const thread = free_thread();
    if (!thread) return false;
    {
        const std::scoped_lock guard(lock_);
        notices_[event] = std::make_unique<notice>(*this, event, *thread);
    }
    thread->add(event, priority);
    return true;
}

void wait_objects_thread_manager::remove(platform::handle event) {
    std::unique_ptr<notice> removed;
    {
        const std::scoped_lock guard(lock_);
        const auto found = notices_.find(event);
        if (found == notices_.end()) return;
        removed = std::move(found->second);
        notices_.erase(found);
    }
    removed->thread.remove(event);
    release(std::move(removed));
}

void wait_objects_thread_manager::move_to_back(platform::handle event) {
    notices_.at(event)->thread.move_to_back(event);
}

void wait_objects_thread_manager::release(std::unique_ptr<notice> removed) {
    removed->owner = nullptr;
    if (removed->in_queue) removed.release();
}

void wait_objects_thread_manager::on_event(platform::handle event) {
    const std::scoped_lock guard(lock_);
    const auto found = notices_.find(event);
    if (found == notices_.end() || std::exchange(found->second->in_queue, true)) return;
    manager_.post(*found->second);
}

void wait_objects_thread_manager::notice::complete() {
    if (!owner) return abandon();
    {
        const std::scoped_lock guard(owner->lock_);
        in_queue = false;
    }
    owner->owner_.on_event(event); // may remove this notice
}

void wait_objects_thread_manager::notice::abandon() {
    if (!owner) delete this;
}

} // namespace framework
