#pragma once

#include "framework/loaded_frame.h"
#include "plugin_support/com/module_frame.h"

#include <functional>
#include <gmock/gmock.h>

namespace ferrant {

// The base of tests whose objects live on the thread of a real frame.
class frame_test : public testing::Test {
protected:
    frame_test() { plugin_support::module_frame = frame_.frame.get(); }
    ~frame_test() override {
        frame_.stop();
        plugin_support::module_frame = nullptr;
    }

    // Runs the action on the frame thread, and returns when what it posted has been delivered.
    void run(const std::function<void()>& action) {
        frame_.run(action);
        frame_.run([] {});
    }

private:
    framework::loaded_frame frame_;
};

} // namespace ferrant
