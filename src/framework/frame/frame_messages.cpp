#include "framework/frame/frame_messages.h"

namespace framework {

// The sender learns last, when nothing here refers to its sink any more.
void frame_messages::taken_letter::deliver() {
    sink->OnMessage(text.type, text.object, text.argument);
    sink = nullptr;
    if (text.answer) text.answer->set_value(S_OK);
}

void frame_messages::taken_letter::cancel() {
    sink->OnMessageCanceled(text.type, text.object, text.argument);
    sink = nullptr;
    if (text.answer) text.answer->set_value(E_FAIL);
}

// Sinks that were left behind are not touched: their libraries may be gone.
frame_messages::~frame_messages() {
    for (auto& [name, left] : sinks_) left.sink.detach();
}

HRESULT frame_messages::register_sink(IAsynMessageEvents* sink) {
    if (!sink) return E_INVALIDARG;
    const std::scoped_lock guard(lock_);
    const auto [entry, added] = sinks_.try_emplace(sink);
    if (!added) return E_UNEXPECTED;
    entry->second.sink = sink;
    return S_OK;
}

HRESULT frame_messages::unregister_sink(IAsynMessageEvents* sink) {
    sink_map::node_type removed;
    std::list<message> done;
    std::list<taken_letter> letters;
    {
        const std::scoped_lock guard(lock_);
        removed = sinks_.extract(sink);
        if (!removed) return E_UNEXPECTED;
        letters = take_all(removed.mapped(), done);
    }
    for (taken_letter& cancelled : letters) cancelled.cancel();
    return S_OK;
}

HRESULT frame_messages::cancel(IAsynMessageEvents* sink) {
    std::list<message> done;
    std::list<taken_letter> letters;
    {
        const std::scoped_lock guard(lock_);
        const auto found = sinks_.find(sink);
        if (found == sinks_.end()) return E_UNEXPECTED;
        letters = take_all(found->second, done);
    }
    for (taken_letter& cancelled : letters) cancelled.cancel();
    return S_OK;
}

void frame_messages::begin_sending() {
    const std::scoped_lock guard(lock_);
    sending_ = true;
}

void frame_messages::end_sending() {
    std::list<message> done;
    std::list<taken_letter> letters;
    {
        const std::scoped_lock guard(lock_);
        sending_ = false;
        for (auto& [name, to] : sinks_)
            for (auto next = to.waiting.begin(); next != to.waiting.end();)
                if (message& waiting = *next++; waiting.text.answer) letters.push_back(take(waiting, done));
    }
    for (taken_letter& cancelled : letters) cancelled.cancel();
}

HRESULT frame_messages::post(IAsynMessageEvents* sink, std::uint32_t type, std::intptr_t object,
                             std::intptr_t argument) {
    return enter(sink, {type, object, argument, {}});
}

HRESULT frame_messages::send(IAsynMessageEvents* sink, std::uint32_t type, std::intptr_t object,
                             std::intptr_t argument) {
    if (manager_.in_frame_thread()) { // it would wait for itself
        taken_letter direct{{}, {type, object, argument, {}}};
        {
            const std::scoped_lock guard(lock_);
            const auto found = sinks_.find(sink);
            if (found == sinks_.end()) return E_UNEXPECTED;
            direct.sink = found->second.sink;
        }
        direct.deliver();
        return S_OK;
    }
    std::promise<HRESULT> answer;
    std::future<HRESULT> delivered = answer.get_future();
    const HRESULT entered = enter(sink, {type, object, argument, std::move(answer)});
    return failed(entered) ? entered : delivered.get();
}

HRESULT frame_messages::enter(IAsynMessageEvents* sink, letter text) {
    std::list<message> made;
    message& entered = made.emplace_back(*this, std::move(text));
    {
        const std::scoped_lock guard(lock_);
        const auto found = sinks_.find(sink);
        if (found == sinks_.end()) return E_UNEXPECTED;
        if (entered.text.answer && !sending_) return E_FAIL;
        entered.to = &found->second;
        entered.place = made.begin();
        entered.to->waiting.splice(entered.to->waiting.end(), made);
    }
    manager_.post(entered);
    return S_OK;
}

void frame_messages::deliver(message& returned) {
    std::list<message> done;
    taken_letter letter;
    {
        const std::scoped_lock guard(lock_);
        returned.in_queue = false;
        if (returned.to)
            letter = take(returned, done);
        else
            done.splice(done.end(), empty_, returned.place);
    }
    if (letter.sink) letter.deliver();
}

void frame_messages::leave_waiting(message& returned) {
    const std::scoped_lock guard(lock_);
    returned.in_queue = false;
    if (!returned.to) empty_.erase(returned.place);
}

frame_messages::taken_letter frame_messages::take(message& from, std::list<message>& done) {
    registration& to = *std::exchange(from.to, nullptr);
    std::list<message>& next = from.in_queue ? empty_ : done;
    next.splice(next.end(), to.waiting, from.place);
    return {to.sink, std::move(from.text)};
}

std::list<frame_messages::taken_letter> frame_messages::take_all(registration& from,
                                                                 std::list<message>& done) {
    std::list<taken_letter> taken;
    while (!from.waiting.empty()) taken.push_back(take(from.waiting.front(), done));
    return taken;
}

} // namespace framework
