#pragma once

#include "framework/frame/asyn_io_manager.h"
#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_message_events.h"
#include "mempool/quick_lock.h"

#include <array>
#include <future>
#include <list>
#include <unordered_map>
#include <vector>

namespace framework {

struct CAsynFrameMessage {
    IAsynMessageEvents* sink = nullptr; // null once it is delivered or cancelled
    std::uint32_t type = 0;
    std::intptr_t object = 0;
    std::intptr_t argument = 0;
    std::promise<HRESULT>* sender = nullptr; // the waiting sender; null for a posted message
};

// The registered message sinks and their pending messages. Each message is removed from its packet exactly
// once: by the frame thread to deliver it, or by the thread that cancels it. Sinks are called without a lock
// held. Thread-safe.
class frame_messages {
public:
    explicit frame_messages(asyn_io_manager& manager) : manager_(manager) {}
    ~frame_messages();

    HRESULT register_sink(IAsynMessageEvents* sink);
    HRESULT unregister_sink(IAsynMessageEvents* sink); // also cancels its pending messages
    HRESULT cancel(IAsynMessageEvents* sink);

    HRESULT post(const CAsynFrameMessage& message);

    // Waits until the message has been delivered. Returns E_FAIL if it is cancelled or no loop is running.
    HRESULT send(CAsynFrameMessage message);

    // Other threads may send between these two calls. end_sending cancels the messages that senders wait for.
    void begin_sending();
    void end_sending();

private:
    // A batch of consecutive messages that share one entry of the frame's queue. It is small because a due
    // timer has to wait for the whole batch.
    struct packet final : completion {
        explicit packet(frame_messages& owner) : owner(owner) {}

        void complete() override { owner.deliver(*this); }
        void abandon() override { owner.drop(*this); }
        bool is_delivered() const; // or all its messages are cancelled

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

    // Under lock_.
    void open_packet();
    template <class Predicate>
    std::vector<canceled_message> remove_matching(Predicate&& matches);

    static void cancel_all(std::vector<canceled_message>& canceled);

    asyn_io_manager& manager_;

    yemmet::quick_lock lock_;
    bool sending_ = false;
    std::unordered_map<IAsynMessageEvents*, com_ptr<IAsynMessageEvents>> sinks_;
    std::list<packet> packets_; // in queue order, starting with the last one dequeued
    std::list<packet> spare_;

    // Guards the removal of a message; acquired after lock_ when both are needed. The frame thread takes only
    // this lock per message, so it does not contend with posting threads.
    yemmet::quick_lock removal_lock_;
};

} // namespace framework
