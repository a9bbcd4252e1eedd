// A frame without a host, and sinks that forward to callbacks.
#pragma once

#include "interfaces/com/plugin_exports.h"
#include "interfaces/frame/asyn_frame.h"
#include "interfaces/frame/asyn_frame_events.h"
#include "interfaces/frame/asyn_frame_plugin.h"
#include "interfaces/frame/asyn_io_operation.h"
#include "interfaces/frame/asyn_io_operation_events.h"
#include "interfaces/frame/asyn_message_events.h"
#include "interfaces/frame/asyn_timer_events.h"
#include "platform/com/com_object.h"
#include "support/fixed_settings.h"
#include "support/ui_thread.h"

#include <functional>
#include <gmock/gmock.h>
#include <optional>

namespace framework {

struct message_sink : platform::com_object<IAsynMessageEvents> {
    using handler = std::function<void(std::uint32_t type, std::intptr_t object, std::intptr_t argument)>;

    HRESULT OnMessage(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override {
        return on_message(type, object, argument), S_OK;
    }
    HRESULT OnMessageCanceled(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override {
        return on_canceled(type, object, argument), S_OK;
    }

    handler on_message = [](auto...) {};
    handler on_canceled = [](auto...) {};
};

struct timer_sink : platform::com_object<IAsynTimerEvents> {
    HRESULT OnTimer(std::uint32_t id) override { return on_timer(id), S_OK; }

    std::function<void(std::uint32_t id)> on_timer = [](auto) {};
};

struct operation_sink : platform::com_object<IAsynIoOperationEvents> {
    HRESULT OnIoComplete(IAsynIoOperation* operation) override { return on_complete(operation), S_OK; }

    std::function<void(IAsynIoOperation* operation)> on_complete = [](auto) {};
};

// Stands in for the host, which unloads the plug-ins when the frame stops.
struct stop_sink : platform::com_object<IAsynFrameEvents> {
    HRESULT OnFrameStart() override { return S_OK; }
    HRESULT OnFrameStop() override { return on_stop(), S_OK; }

    std::function<void()> on_stop;
};

// Runs the action on the thread of any frame, such as the host's, and waits for it.
inline void run_on(IAsynFrame& frame, const std::function<void()>& action) {
    const auto runner = platform::make_object<message_sink>();
    runner->on_message = [&](auto...) { action(); };
    frame.RegisterMessageSink(runner.get());
    EXPECT_EQ(frame.SendMessage(runner.get(), 0, 0, 0), S_OK);
    frame.UnregisterMessageSink(runner.get());
}

// Creates a frame from the library that the tests are linked with, or from one that was loaded.
inline com_ptr<IAsynFramePlugin>
make_frame(decltype(DllGetClassObject)& get_class_object = DllGetClassObject) {
    com_ptr<IClassFactory> factory;
    com_ptr<IAsynFramePlugin> made;
    get_class_object("{102BB7B2-307F-4F26-8EAC-54B1EE1F3F87}"_guid, IClassFactory::iid, factory.out_void());
    factory->CreateInstance(nullptr, IAsynFramePlugin::iid, made.out_void());
    return made;
}

inline const setting_values port_less_mode{{"system/force_win98", "1"}};
inline const setting_values ui_mode{{"asyn_frame/run_in_ui_thread", "1"}};

class started_frame {
public:
    explicit started_frame(const setting_values& settings = {}, com_ptr<IAsynFramePlugin> made = make_frame())
        : plugin(std::move(made)) {
        if (settings.contains(ui_mode.begin()->first)) ui_.emplace();
        on_starting_thread([&] {
            EXPECT_EQ(plugin->Init(ui_.has_value(), make_settings(settings).get(), nullptr, 0), S_OK);
        });
        frame->RegisterMessageSink(runner_.get());
    }
    ~started_frame() { stop(); }

    void stop() {
        frame->UnregisterMessageSink(runner_.get());
        on_starting_thread([&] { plugin->Uninit(); });
    }

    // Runs the action on the frame thread when its loop has ended.
    void stop(const std::function<void()>& action) {
        const auto sink = platform::make_object<stop_sink>();
        sink->on_stop = action;
        frame->AdviseFrameEvents(sink.get());
        stop();
        frame->UnadviseFrameEvents(sink.get());
    }

    // Runs the action on the frame thread and waits for it.
    void run(const std::function<void()>& action) {
        ASSERT_EQ(frame->SendMessage(runner_.get(), 0, reinterpret_cast<std::intptr_t>(&action), 0), S_OK);
    }

    com_ptr<IAsynFramePlugin> plugin;
    com_ptr<IAsynFrame3> frame = plugin.as<IAsynFrame3>();

private:
    void on_starting_thread(const std::function<void()>& action) { ui_ ? ui_->run(action) : action(); }

    std::optional<ui_thread> ui_; // in UI mode, so that the test's own thread may block
    com_ptr<message_sink> runner_ = [] {
        auto made = platform::make_object<message_sink>();
        made->on_message = [](auto, std::intptr_t action, auto) {
            (*reinterpret_cast<const std::function<void()>*>(action))();
        };
        return made;
    }();
};

} // namespace framework
