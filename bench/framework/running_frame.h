/*
 * Gives a benchmark a started frame that runs functions on its own thread. The constructor
 * initializes the plugin before it registers the sink that run sends to, and the destructor undoes
 * both in reverse order. run passes only the address of its function in the message, which works
 * because SendMessage waits until the sink has called it.
 */
#pragma once

#include "framework/frame/asyn_frame.h"

#include <functional>

// A frame that runs for the lifetime of this object.
class running_frame {
public:
    running_frame() {
        plugin_->Init(false, nullptr, nullptr, 0);
        frame_->RegisterMessageSink(runner_.get());
    }
    ~running_frame() {
        frame_->UnregisterMessageSink(runner_.get());
        plugin_->Uninit();
    }

    IAsynFrame3* operator->() const { return frame_.get(); }

    // Runs the action on the frame thread and waits for it.
    void run(const std::function<void()>& action) const {
        frame_->SendMessage(runner_.get(), 0, reinterpret_cast<std::intptr_t>(&action), 0);
    }

private:
    struct runner final : platform::com_object<IAsynMessageEvents> {
        HRESULT OnMessage(std::uint32_t, std::intptr_t action, std::intptr_t) override {
            (*reinterpret_cast<const std::function<void()>*>(action))();
            return S_OK;
        }
        HRESULT OnMessageCanceled(std::uint32_t, std::intptr_t, std::intptr_t) override { return S_OK; }
    };

    const com_ptr<IAsynFramePlugin> plugin_ = platform::make_object<framework::CAsynFrame>();
    // Another interface of the object behind plugin_.
    const com_ptr<IAsynFrame3> frame_ = plugin_.as<IAsynFrame3>();
    const com_ptr<runner> runner_ = platform::make_object<runner>();
};
