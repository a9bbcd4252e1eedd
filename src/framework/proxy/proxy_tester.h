#pragma once

#include "framework/frame/frame_messages.h"
#include "framework/frame/singleton_instance.h"
#include "interfaces/frame/proxy_record.h"

#include <set>

namespace framework {

// Runs proxy tests on the frame thread for other threads, which wait for the result. When a call returns, the
// test's connection has been closed; no call outlasts the frame's loop.
class proxy_tester {
public:
    proxy_tester(singleton_instance& engine, frame_messages& messages)
        : engine_(engine), messages_(messages) {}

    // Does the work of IAsynFrame::VerifyProxy, on any thread but the frame's. Throws std::bad_alloc.
    HRESULT verify(proxy_record& record, platform::handle cancel_event, std::uint32_t& result);

    // Ends the running tests with proxy_test_not_run. Called on the frame thread when its loop has ended, and
    // before plug-ins unload: they may wait for a thread that is in verify.
    void stop();

private:
    class test;

    singleton_instance& engine_;
    frame_messages& messages_;
    std::set<test*> running_; // frame thread only
};

} // namespace framework
