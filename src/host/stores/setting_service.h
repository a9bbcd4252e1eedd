#pragma once

#include "host/stores/setting.h"
#include "host/stores/value_service.h"
#include "interfaces/host/setting_events.h"
#include "plugin_support/com/events_raiser.h"
#include "plugin_support/com/singleton.h"
#include "plugin_support/framework_client/frame_calls.h"

namespace pindrel {

// The settings service for plug-ins. While a frame runs, it notifies its sinks of every change in section
// "env", on the frame thread and in the order of the changes.
class CSetting final : public value_service<ISetting>, public plugin_support::CEventsRaiser<ISettingEvents> {
public:
    // Sets the frame that delivers notifications, or null. Those still queued on the old frame are dropped.
    void set_frame(com_ptr<IAsynFrame> frame) { changes_->set_frame(std::move(frame)); }

    HRESULT SetInt64(tagSTRING section, tagSTRING key, std::int64_t value) override;
    HRESULT SetInt(tagSTRING section, tagSTRING key, std::int32_t value) override;
    HRESULT GetInt(tagSTRING section, tagSTRING key, std::int32_t* value) override;
    HRESULT SetString(tagSTRING section, tagSTRING key, tagSTRING value) override;
    HRESULT Advise(ISettingEvents* sink) override { return CEventsRaiser::Advise(sink); }
    HRESULT Unadvise(ISettingEvents* sink) override { return CEventsRaiser::Unadvise(sink); }

private:
    using value_service::lock_;

    template <class T, class Given, class Event, class Find, class Set>
    HRESULT change(tagSTRING section, tagSTRING key, Given value, Event event, Find&& find, Set&& set);

    value_store& values() override { return values_; }

    const plugin_support::singleton_use<setting> store_;
    plugin_settings values_{*store_};
    const com_ptr<plugin_support::frame_calls> changes_ =
        platform::make_object<plugin_support::frame_calls>();
};

} // namespace pindrel
