#pragma once

#include "framework/frame/asyn_io_manager.h"
#include "interfaces/asyn_message_events.h"
#include "interfaces/com_ptr.h"
#include "mempool/quick_lock.h"

#include <array>
#include <future>
#include <list>
#include <unordered_map>
#include <vector>

namespace framework {

struct CAsynFrameMessage {
    IAsynMessageEvents* sink = nullptr; // null once it was taken out
    std::uint32_t type = 0;
    std::intptr_t object = 0;
    std::intptr_t argument = 0;
    std::promise<HRESULT>* sender = nullptr; // who waits for it, if anybody
};

// The sinks that receive messages, and what is on its way to them. Each message is taken out of its packet
// once: by the frame thread, which then delivers it, or by whoever cancels it. Sinks are called without a
// lock. Any thread may call at any time.
class frame_messages {
public:
    explicit frame_messages(asyn_io_manager& manager) : manager_(manager) {}
    ~frame_messages();

    HRESULT register_sink(IAsynMessageEvents* sink);
    HRESULT unregister_sink(IAsynMessageEvents* sink); // cancels what is on its way
    HRESULT cancel(IAsynMessageEvents* sink);

    HRESULT post(const CAsynFrameMessage& message);

    // Waits until the message was delivered. Fails when it was cancelled, and at once when no loop runs that
    // would deliver it.
    HRESULT send(CAsynFrameMessage message);

    // Whether other threads may wait for a delivery. The end cancels what they wait for.
    void begin_sending();
    void end_sending();

private:
    // Messages posted in a row, which travel through the frame's queue together. A due timer waits until all
    // of them are delivered, so they are not many.
    struct packet final : completion {
        explicit packet(frame_messages& owner) : owner(owner) {}

        void complete() override { owner.deliver(*this); }
        void abandon() override { owner.drop(*this); }

        frame_messages& owner;
        std::size_t count = 0;
        std::array<CAsynFrameMessage, 40> messages;
    };

    struct canceled_message {
        com_ptr<IAsynMessageEvents> sink;
        CAsynFrameMessage message;
    };

    void deliver(packet& arrived);
    void drop(packet& arrived);
    void receive(packet& arrived);

    // Under the posters' lock.
    void open_packet();
    template <class Wanted>
    std::vector<canceled_message> take_out(Wanted&& wanted);

    static void cancel_all(std::vector<canceled_message>& canceled);

    asyn_io_manager& manager_;

    yemmet::quick_lock lock_;
    bool sending_ = false;
    std::unordered_map<IAsynMessageEvents*, com_ptr<IAsynMessageEvents>> sinks_;
    std::list<packet> packets_; // in the order of the queue, with the last that has come back
    std::list<packet> spare_;

    // Held to take a message out, after the lock above if both are needed. The frame thread needs only this
    // one for each message, so that it does not have to queue up with the posters.
    yemmet::quick_lock taking_;
};

} // namespace framework
