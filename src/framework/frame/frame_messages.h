#pragma once

#include "framework/frame/asyn_io_manager.h"
#include "interfaces/asyn_message_events.h"
#include "interfaces/com_ptr.h"

#include <future>
#include <list>
#include <mutex>
#include <optional>
#include <unordered_map>

namespace framework {

// The sinks that receive messages, and what is on its way to them. Each message is taken from its sink once,
// under the lock: by the frame thread, which then delivers it, or by whoever cancels it. Sinks are called
// without the lock. Any thread may call at any time.
class frame_messages {
public:
    explicit frame_messages(asyn_io_manager& manager) : manager_(manager) {}
    ~frame_messages();

    HRESULT register_sink(IAsynMessageEvents* sink);
    HRESULT unregister_sink(IAsynMessageEvents* sink); // cancels what is on its way
    HRESULT cancel(IAsynMessageEvents* sink);

    HRESULT post(IAsynMessageEvents* sink, std::uint32_t type, std::intptr_t object, std::intptr_t argument);

    // Waits until the message was delivered. Fails when it was cancelled, and at once when no loop runs that
    // would deliver it.
    HRESULT send(IAsynMessageEvents* sink, std::uint32_t type, std::intptr_t object, std::intptr_t argument);

    // Whether other threads may wait for a delivery. The end cancels what they wait for.
    void begin_sending();
    void end_sending();

private:
    struct letter {
        std::uint32_t type;
        std::intptr_t object;
        std::intptr_t argument;
        std::optional<std::promise<HRESULT>> answer; // for a sender that waits
    };

    // A letter that was taken from its sink's list, for the sink to hear of it.
    struct taken_letter {
        com_ptr<IAsynMessageEvents> sink;
        letter text;

        void deliver();
        void cancel();
    };

    struct registration;

    // The packet that carries a letter through the frame's queue.
    struct message final : completion {
        message(frame_messages& owner, letter text) : owner(owner), text(std::move(text)) {}

        void complete() override { owner.deliver(*this); }
        void abandon() override { owner.leave_waiting(*this); }

        frame_messages& owner;
        letter text;
        registration* to = nullptr; // null once the letter was taken
        std::list<message>::iterator place;
        bool in_queue = true;
    };

    struct registration {
        com_ptr<IAsynMessageEvents> sink;
        std::list<message> waiting; // in the order in which they were posted
    };

    using sink_map = std::unordered_map<IAsynMessageEvents*, registration>;

    HRESULT enter(IAsynMessageEvents* sink, letter text);
    void deliver(message& returned);
    void leave_waiting(message& returned); // for its sink to cancel it

    // Under the lock. Packets that are not in the queue any more go to `done`, to be freed without the lock.
    taken_letter take(message& from, std::list<message>& done);
    std::list<taken_letter> take_all(registration& from, std::list<message>& done);

    asyn_io_manager& manager_;
    std::mutex lock_;
    bool sending_ = false;
    sink_map sinks_;
    std::list<message> empty_; // their letters were cancelled, and they are still in the queue
};

} // namespace framework
