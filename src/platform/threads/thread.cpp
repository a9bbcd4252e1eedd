#include "platform/assertion.h"
#include "platform/threads/internal/real_duration.h"
#include "platform/threads/internal/signal_flag.h"
#include "platform/threads/wait.h"

#include <exception>
#include <mutex>
#include <system_error>
#include <thread>

namespace platform {
namespace {

std::uint32_t next_thread_id() {
    static std::atomic<std::uint32_t> last{0};
    return ++last;
}

// A thread's handle object. The flag is set at the end of the thread's body; a wait for it ends once the
// system's thread is over too, so that what libraries free at a thread's end is freed before they are
// unloaded.
class thread final : public signal_flag {
public:
    explicit thread(unique_descriptor wake) : signal_flag(std::move(wake)) {}
    ~thread() override {
        if (runner_.joinable()) runner_.detach();
    }

    // Starts the thread. Throws std::system_error if the system has no room for it.
    void start(std::function<void()> body) { runner_ = std::thread(std::move(body)); }

    bool take_signal() override {
        const std::lock_guard lock(join_);
        if (runner_.joinable()) runner_.join();
        return true;
    }

    const std::uint32_t id = next_thread_id();

private:
    std::mutex join_; // held while one of several waiters joins the thread
    std::thread runner_;
};

thread_local std::uint32_t own_id = 0;

void run(const std::function<void()>& body) {
    try {
        body();
    } catch (const std::exception& error) {
        fail(error.what());
    } catch (...) {
        fail("An unknown exception left a thread");
    }
}

} // namespace

unique_handle start_thread(std::function<void()> body) {
    unique_descriptor wake = signal_flag::make_descriptor();
    if (!wake) return {};
    const auto made = std::make_shared<thread>(std::move(wake));
    try {
        made->start([made, body = std::move(body)]() mutable {
            own_id = made->id;
            run(body);
            body = nullptr; // destroy it first: a waiter may unload the library that it came from
            made->set();
        });
    } catch (const std::system_error&) {
        set_last_error(not_enough_memory);
        return {};
    }
    return unique_handle(add_object(made));
}

std::uint32_t thread_id(handle id) {
    const auto found = find<thread>(id);
    return found ? found->id : 0;
}

std::uint32_t current_thread_id() {
    if (own_id == 0) own_id = next_thread_id();
    return own_id;
}

void sleep(std::uint32_t milliseconds) {
    std::this_thread::sleep_for(real_duration(milliseconds));
}

} // namespace platform
