#pragma once

#include "framework/frame/timer_manager.h"
#include "platform/queue/completion_queue.h"
#include "plugin_support/base/thread.h"

namespace framework {

// Something that comes back through the frame's queue: a request that has ended, or a packet that was posted.
class completion : public platform::io_request {
public:
    virtual ~completion() = default;

    virtual void complete() = 0; // on the frame thread
    virtual void abandon() = 0;  // instead, when the loop has ended: nobody outside hears of it any more
};

// Hears of the frame thread's life, on that thread. Between start and leave it delivers; after that nothing
// arrives any more, so whoever stops must not wait for a callback.
class frame_plugin {
public:
    virtual void on_frame_start() = 0;
    virtual void on_loop_leave() = 0;
    virtual void on_frame_stop() = 0;

protected:
    ~frame_plugin() = default;
};

// The frame thread and what feeds it. Everything that comes back through the queue, and every timer, is
// handed to its owner there, one callback at a time. It can be started again after it was stopped; the queue
// stays the same, so any thread may post at any time.
class asyn_io_manager : private plugin_support::thread {
public:
    ~asyn_io_manager() override { drop_queue(); }

    bool start(frame_plugin& notices); // false when the system has no thread to give
    void stop();                       // returns after on_frame_stop has; nothing happens before a start

    // Returns false in port-less mode. There receives have no timeout, file transfers run on the file
    // helper's thread, and accepts go through the accept manager. The mode is set before each start.
    bool uses_port() const { return uses_port_; }
    void set_uses_port(bool uses_port) { uses_port_ = uses_port; }

    bool in_frame_thread() const { return is_current(); }

    void post(completion& packet) { queue_.post(packet); }

    // For devices, which start their requests there.
    platform::completion_queue& queue() { return queue_; }

    // For the frame thread only.
    timer_manager& timers() { return timers_; }

    // Abandons what has come back by now and was not delivered. Only while the frame thread does not run.
    void drop_queue();

private:
    class quit_operation;

    void run() override;

    platform::completion_queue queue_;
    timer_manager timers_;
    frame_plugin* notices_ = nullptr;
    bool uses_port_ = true;
    bool quit_ = false;
};

} // namespace framework
