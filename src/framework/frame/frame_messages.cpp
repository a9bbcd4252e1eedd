#include "framework/frame/frame_messages.h"

#include "plugin_support/base/assertion.h"

#include <algorithm>
#include <mutex>

namespace framework {
namespace {

// Moves the promise first: the sender may destroy it as soon as it sees the result.
void wake_sender(std::promise<HRESULT>* sender, HRESULT result) {
    if (sender) std::promise<HRESULT>(std::move(*sender)).set_value(result);
}

} // namespace

// Sinks that are still registered are not released: their libraries may have been unloaded.
frame_messages::~frame_messages() {
    for (auto& [key, sink] : sinks_) sink.detach();
}

HRESULT frame_messages::register_sink(IAsynMessageEvents* sink) {
    if (!sink) return E_INVALIDARG;
    const std::scoped_lock guard(lock_);
    return sinks_.try_emplace(sink, sink).second ? S_OK : E_UNEXPECTED;
}

HRESULT frame_messages::unregister_sink(IAsynMessageEvents* sink) {
    com_ptr<IAsynMessageEvents> removed;
    std::vector<canceled_message> canceled;
    {
        const std::scoped_lock guard(lock_);
        const auto found = sinks_.find(sink);
        if (found == sinks_.end()) return E_UNEXPECTED;
        canceled = remove_matching([&](const CAsynFrameMessage& message) { return message.sink == sink; });
        removed = std::move(found->second);
        sinks_.erase(found);
    }
    cancel_all(canceled);
    return S_OK;
}

HRESULT frame_messages::cancel(IAsynMessageEvents* sink) {
    std::vector<canceled_message> canceled;
    {
        const std::scoped_lock guard(lock_);
        if (!sinks_.contains(sink)) return E_UNEXPECTED;
        canceled = remove_matching([&](const CAsynFrameMessage& message) { return message.sink == sink; });
    }
    cancel_all(canceled);
    return S_OK;
}

void frame_messages::begin_sending() {
    const std::scoped_lock guard(lock_);
    sending_ = true;
}

void frame_messages::end_sending() {
    std::vector<canceled_message> canceled;
    {
        const std::scoped_lock guard(lock_);
        sending_ = false;
        canceled =
            remove_matching([](const CAsynFrameMessage& message) { return message.sender != nullptr; });
    }
    cancel_all(canceled);
}

// A message joins the last packet if that is still the last entry of the queue.
HRESULT frame_messages::post(const CAsynFrameMessage& message) {
    const std::scoped_lock guard(lock_);
    if (!sinks_.contains(message.sink)) return E_UNEXPECTED;
    if (message.sender && !sending_) return E_FAIL;
    const bool joins = !packets_.empty() && packets_.back().count < packets_.back().messages.size() &&
                       manager_.queue().is_last(packets_.back());
    if (!joins) open_packet();
    packet& last = packets_.back();
    last.messages[last.count++] = message;
    if (!joins) manager_.post(last);
    return S_OK;
}

void frame_messages::open_packet() {
    if (spare_.empty()) spare_.emplace_back(*this);
    packets_.splice(packets_.end(), spare_, spare_.begin());
    packets_.back().count = 0;
}

HRESULT frame_messages::send(CAsynFrameMessage message) {
    if (manager_.in_frame_thread()) { // it would wait for itself
        com_ptr<IAsynMessageEvents> sink;
        {
            const std::scoped_lock guard(lock_);
            if (!sinks_.contains(message.sink)) return E_UNEXPECTED;
            sink = message.sink;
        }
        sink->OnMessage(message.type, message.object, message.argument);
        return S_OK;
    }
    std::promise<HRESULT> promise;
    std::future<HRESULT> delivered = promise.get_future();
    message.sender = &promise;
    const HRESULT posted = post(message);
    return failed(posted) ? posted : delivered.get();
}

// Consecutive messages to the same sink share one reference to it.
void frame_messages::deliver(packet& arrived) {
    receive(arrived);
    com_ptr<IAsynMessageEvents> sink;
    for (std::size_t i = 0; i < arrived.count; ++i) {
        CAsynFrameMessage message;
        com_ptr<IAsynMessageEvents> next;
        {
            const std::scoped_lock guard(removal_lock_);
            message = std::exchange(arrived.messages[i], {});
            if (message.sink != sink.get()) next = message.sink;
        }
        if (message.sink != sink.get()) sink = std::move(next);
        if (!sink) continue;
        sink->OnMessage(message.type, message.object, message.argument);
        if (!message.sender) continue;
        sink = nullptr; // before the sender resumes
        wake_sender(message.sender, S_OK);
    }
}

void frame_messages::drop(packet& arrived) {
    receive(arrived);
    const std::scoped_lock guard(removal_lock_);
    arrived.messages.fill({});
}

bool frame_messages::packet::is_delivered() const {
    return std::ranges::none_of(messages, &CAsynFrameMessage::sink);
}

// Taking the lock waits for a poster that is still adding to this packet. Earlier packets are recycled.
void frame_messages::receive(packet& arrived) {
    const std::scoped_lock guard(lock_);
    while (&packets_.front() != &arrived) {
        debug_assert(packets_.front().is_delivered());
        spare_.splice(spare_.begin(), packets_, packets_.begin());
    }
}

template <class Predicate>
std::vector<frame_messages::canceled_message> frame_messages::remove_matching(Predicate&& matches) {
    std::vector<canceled_message> taken;
    const std::scoped_lock guard(removal_lock_);
    for (packet& waiting : packets_)
        for (CAsynFrameMessage& message : waiting.messages)
            if (message.sink && matches(message)) taken.push_back({message.sink, std::exchange(message, {})});
    return taken;
}

// A sender is woken last, after the reference to its sink has been released.
void frame_messages::cancel_all(std::vector<canceled_message>& canceled) {
    for (auto& [sink, message] : canceled) {
        sink->OnMessageCanceled(message.type, message.object, message.argument);
        sink = nullptr;
        wake_sender(message.sender, E_FAIL);
    }
}

} // namespace framework
