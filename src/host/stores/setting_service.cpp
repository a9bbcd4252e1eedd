#include "host/stores/setting_service.h"

#include "plugin_support/com/string_ex.h"

#include <memory>

namespace pindrel {
namespace {

using plugin_support::scoped_lock;
using plugin_support::STRING_EX;

// What a change is told on the frame thread with.
using announcement = std::function<void()>;

template <class T>
T as_argument(T number) {
    return number;
}
STRING_EX as_argument(const std::string& text) {
    return text;
}

} // namespace

void CSetting::set_frame(IAsynFrame* frame) {
    const scoped_lock guard(lock_);
    if (frame_) frame_->UnregisterMessageSink(this);
    frame_ = frame;
    if (frame_) frame_->RegisterMessageSink(this);
}

// A value that was absent is told as if it had been the same before.
template <class T, class Given, class Event, class Find, class Set>
HRESULT CSetting::change(tagSTRING section, tagSTRING key, Given value, Event event, Find&& find, Set&& set) {
    return act([&] {
        const T now(value);
        const scoped_lock guard(lock_);
        const std::optional<T> before = find();
        set();
        if (!frame_ || section.view() != "env" || before == now) return;
        post([=, this, section = std::string(section.view()), key = std::string(key.view())] {
            raise(event, STRING_EX(section), STRING_EX(key), as_argument(before.value_or(now)),
                  as_argument(now));
        });
    });
}

void CSetting::post(std::function<void()> told) {
    auto record = std::make_unique<announcement>(std::move(told));
    const auto object = reinterpret_cast<std::intptr_t>(record.get());
    if (succeeded(frame_->PostMessage(this, 0, object, 0))) record.release();
}

HRESULT CSetting::SetInt64(tagSTRING section, tagSTRING key, std::int64_t value) {
    return change<std::int64_t>(
        section, key, value, &ISettingEvents::OnInt64Changed,
        [&] { return values_.find_int64(section.view(), key.view()); },
        [&] { values_.set_int64(section.view(), key.view(), value); });
}

HRESULT CSetting::SetInt(tagSTRING section, tagSTRING key, std::int32_t value) {
    return change<std::int32_t>(
        section, key, value, &ISettingEvents::OnIntChanged,
        [&] { return values_.find_bool(section.view(), key.view()); },
        [&] { values_.set_int(section.view(), key.view(), value); });
}

HRESULT CSetting::GetInt(tagSTRING section, tagSTRING key, std::int32_t* value) {
    return give(value, [&] { return values_.find_bool(section.view(), key.view()); });
}

HRESULT CSetting::SetString(tagSTRING section, tagSTRING key, tagSTRING value) {
    return change<std::string>(
        section, key, value.view(), &ISettingEvents::OnStringChanged,
        [&] { return values_.find_string(section.view(), key.view()); },
        [&] { values_.set_string(section.view(), key.view(), value.view()); });
}

HRESULT CSetting::OnMessage(std::uint32_t, std::intptr_t object, std::intptr_t) {
    com_ptr<IAsynFrame> frame;
    {
        const scoped_lock guard(lock_);
        frame = frame_;
    }
    if (frame && frame->IsInAsynFrameThread() != S_OK) return E_ACCESSDENIED;
    const std::unique_ptr<announcement> record(reinterpret_cast<announcement*>(object));
    (*record)();
    return S_OK;
}

HRESULT CSetting::OnMessageCanceled(std::uint32_t, std::intptr_t object, std::intptr_t) {
    delete reinterpret_cast<announcement*>(object);
    return S_OK;
}

} // namespace pindrel
