/*
 * Drives the dispatcher through the module's own interfaces, with a fake task and a fake resource
 * in place of a real download. The test loads and initialises the module, creates a bridge on its
 * frame, lets a pipe fail and waits until the task is called again. It then delivers the file,
 * reads the statistics and shuts the module down while it still holds the bridge. Work on the
 * bridge and the pipes goes through run_on until the frame is released.
 */
#include "download/dispatcher/fake_download.h"
#include "framework/started_frame.h"
#include "interfaces/dispatcher/dispatcher_bridge.h"
#include "interfaces/dispatcher/download_dispatcher.h"
#include "interfaces/dispatcher/rix_control.h"
#include "interfaces/host/download_lib.h"
#include "interfaces/host/zu_data.h"
#include "interfaces/servers/stat_object.h"
#include "plugin_support/com/module.h"
#include "plugin_support/com/string_ex.h"
#include "support/fast_clock.h"

#include <future>

namespace wendle {
namespace {

using plugin_support::STRING_EX;

TEST(plugin, retries_by_its_timers_and_leaves_a_bridge_usable_until_it_is_released) {
    const fast_clock clock(50);
    const plugin_support::module_object<IDownloadLib> host("Pindrel.dll", CLSID_DownloadLib);
    ASSERT_EQ(host->Init(STRING_EX("")), S_OK);
    com_ptr<IAsynFrame> frame;
    com_ptr<IDownloadDispatcher> service;
    host->QueryObject(IAsynFrame::iid, frame.out_void());
    ASSERT_EQ(host->QueryObject(IDownloadDispatcher::iid, service.out_void()), S_OK);

    const auto task = platform::make_object<fake_task>(1000);
    const auto origin = platform::make_object<fake_resource>(*task);
    com_ptr<IDispatcherBridge> bridge;
    const auto create = [&] {
        return service->CreateTaskDispatcher(task.get(), task.get(), task.get(), task.get(), bridge.out());
    };
    // The same call succeeds inside run_on below; outside the frame it is refused.
    EXPECT_EQ(create(), E_ACCESSDENIED);

    std::promise<void> reopened;
    framework::run_on(*frame, [&] {
        ASSERT_EQ(create(), S_OK);
        EXPECT_TRUE(bridge.as<IRixControl>());
        bridge->AddResource(origin.get());
        // Starts at -1 to show that the call writes 0 even though it fails.
        std::int32_t speed = -1;
        EXPECT_EQ(bridge->GetDownloadSpeed(&speed), E_FAIL);
        EXPECT_EQ(speed, 0);
        origin->pipes.at(0)->fail();
        // The task may be called more than once, but a second set_value would throw, so only the
        // first call passes. It is set after fail, so that only later calls count.
        task->on_call = [&, told = false]() mutable {
            if (!std::exchange(told, true)) reopened.set_value();
        };
    });
    // Waits outside run_on, so that the frame stays free for the timers. There is no time limit:
    // without a retry the test hangs.
    reopened.get_future().wait();

    framework::run_on(*frame, [&] {
        origin->pipes.at(0)->connect();
        origin->pipes.at(0)->deliver();
        EXPECT_TRUE(task->complete());
        com_ptr<IZuData> record;
        std::int64_t received = 0;
        ASSERT_EQ(service.as<IStatObject>()->GetData(record.out()), S_OK);
        const STRING_EX name("total_download_bytes");
        record->GetInt64(name, &received);
        EXPECT_EQ(received, 1000);
    });
    EXPECT_EQ(service.as<IDownloadDispatcher2>()->SetGlobalConnectionLimit(100), S_OK);

    // The frame must be let go before Uninit, whereas the bridge is kept beyond it. Its release
    // afterwards must still close the pipes.
    frame = nullptr;
    EXPECT_EQ(host->Uninit(), S_OK);
    bridge = nullptr;
    EXPECT_TRUE(origin->pipes.empty());
    EXPECT_EQ(create(), E_UNEXPECTED);
}

} // namespace
} // namespace wendle
