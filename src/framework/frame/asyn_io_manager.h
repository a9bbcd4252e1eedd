#pragma once

#include "framework/frame/timer_manager.h"
#include "platform/queue/completion_queue.h"
#include "plugin_support/base/thread.h"

namespace framework {

class ui_forwarder;

// An entry of the frame's queue: a finished request or a posted packet. Exactly one of its two functions is
// called each time it is queued.
class completion : public platform::io_request {
public:
    virtual ~completion() = default;

    // Delivers it, on the frame thread.
    virtual void complete() = 0;
    // Cleans up after the loop has ended, without calling any client.
    virtual void abandon() = 0;
};

// Is notified of the frame's life cycle, on the frame thread. Callbacks are delivered only between
// on_frame_start and on_loop_leave, so code that runs in on_frame_stop must not wait for one.
class frame_plugin {
public:
    virtual void on_frame_start() = 0;
    virtual void on_loop_leave() = 0;
    virtual void on_frame_stop() = 0;

protected:
    ~frame_plugin() = default;
};

// All modes use the same completion queue and the same timers.
enum class io_mode {
    port,      // the frame has a thread of its own
    port_less, // the same, but see asyn_io_manager::uses_port
    ui,        // the thread that starts the frame is the frame thread, and must dispatch its message queue
};

// The frame thread with its completion queue and its timers. Every completion and every timer is delivered on
// that thread, one callback at a time. The manager can be restarted; the queue outlives each run, so any
// thread may post at any time.
class asyn_io_manager : private plugin_support::thread {
public:
    asyn_io_manager();
    ~asyn_io_manager() override;

    // Chooses the mode for the next start.
    void set_mode(io_mode mode) { mode_ = mode; }
    // Returns false in port-less mode. There receives have no timeout, file transfers run on the file
    // helper's thread, and accepts go through the accept manager.
    bool uses_port() const { return mode_ != io_mode::port_less; }

    // Starts the loop. Returns false if a thread cannot be created. In UI mode on_frame_start has run by
    // then.
    bool start(frame_plugin& plugin);
    // Ends the loop, if it runs, and returns after on_frame_stop. Must not be called from a callback. In UI
    // mode it must be called on the frame thread, and completions still waiting are not delivered.
    void stop();

    bool in_frame_thread() const { return frame_thread_ == platform::current_thread_id(); }
    // Returns true on the frame thread, and everywhere while there is none.
    bool belongs_to_this_thread() const { return !is_running() || in_frame_thread(); }

    void post(completion& packet) { queue_.post(packet); }

    // Returns the queue on which devices start their requests.
    platform::completion_queue& queue() { return queue_; }

    timer_manager& timers() {
        debug_assert(belongs_to_this_thread());
        return timers_;
    }

    // Abandons everything that is queued but was not delivered. Only while the loop is not running.
    void drop_queue();

private:
    class quit_operation;

    bool is_running() const { return frame_thread_ != 0; }
    void run() override;
    bool start_in_ui_thread();
    void enter_frame();
    void leave_frame();

    platform::completion_queue queue_;
    timer_manager timers_;
    frame_plugin* plugin_ = nullptr;
    io_mode mode_ = io_mode::port;
    std::atomic<std::uint32_t> frame_thread_{0}; // its id, or 0 while there is none
    std::unique_ptr<ui_forwarder> forwarder_;    // in UI mode, from start until drop_queue
    bool quit_ = false;
};

} // namespace framework
