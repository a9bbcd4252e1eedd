#include "client/engine/download_service.h"

#include "client/engine/update_check.h"
#include "client/messages.h"
#include "client/stand_in_engine.h"
#include "interfaces/host/setting.h"
#include "platform/threads/message_queue.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"

#include <gmock/gmock.h>
#include <sys/resource.h>

namespace client {
namespace {

using platform::make_object;
using plugin_support::STRING_EX;
using testing::ElementsAre;
using testing::IsEmpty;

class download_service : public testing::Test {
protected:
    void set(const char* section, const char* key, const char* value) const {
        com_ptr<ISetting> settings;
        library_->QueryObject(ISetting::iid, settings.out_void());
        ASSERT_EQ(settings->SetString(STRING_EX(section), STRING_EX(key), STRING_EX(value)), S_OK);
    }

    // Keeps the library loaded, and with it the settings.
    const plugin_support::module_object<IDownloadLib> library_{"Pindrel.dll", CLSID_DownloadLib};
    // Members go in reverse order: first the service, which refers to this observer, then the
    // observer, and the library last.
    const com_ptr<SyncObserver> observer_ = make_object<SyncObserver>();
    DownloadService service_{*observer_};
};

// The engine runs on the frame thread, or in UI mode on this one.
TEST_F(download_service, brings_the_engines_events_to_the_main_window) {
    // Both rounds use the same service, so the second also shows that it starts again after a full
    // stop, with a changed setting.
    for (const char* const ui_mode : {"0", "1"}) {
        SCOPED_TRACE(ui_mode);
        set("asyn_frame", "run_in_ui_thread", ui_mode);
        set("halvesta", "halvesta_conn_server", "127.0.0.1");
        set("halvesta", "port", "1"); // nobody answers there
        ASSERT_EQ(service_.Init(), load_error::none);
        ASSERT_TRUE(service_.GetSyncEngine());
        EXPECT_TRUE(service_.services().exports && service_.services().statistics_data);

        // Declared before the window, whose callback uses it, so that it is still there for as
        // long as the window is.
        const platform::unique_handle arrived = platform::create_event(platform::reset::automatic);
        const auto main_window =
            platform::create_window("", "", [&](const platform::window_message& message) {
                // Messages with another number or result are ignored and leave the wait running.
                if (message.number == sync_result_message && message.second == 2)
                    platform::set_event(arrived.get());
            });
        observer_->MainWindowHandle = main_window.get();
        // S_OK says only that the login has begun. Its outcome comes later as a message, which
        // needs this thread to dispatch.
        EXPECT_EQ(service_.GetSyncEngine()->Login(u"anna", u"secret"), S_OK);
        EXPECT_TRUE(platform::dispatch_messages_until(arrived.get()));
        service_.Uninit();
        EXPECT_FALSE(service_.GetSyncEngine());
        EXPECT_FALSE(service_.services().exports);
    }
    set("asyn_frame", "run_in_ui_thread", "0");
}

TEST_F(download_service, runs_from_the_first_init_to_the_last_uninit) {
    EXPECT_EQ(service_.Init(), load_error::none);
    // Kept to show that the second Init() and the first Uninit() leave the same object in place:
    // two starts less one stop is still one.
    IDownloadLib* const host = service_.GetDownloadLib();
    EXPECT_EQ(service_.Init(), load_error::none);
    service_.Uninit();
    EXPECT_EQ(service_.GetDownloadLib(), host);
    EXPECT_TRUE(service_.GetSyncEngine());
    service_.Uninit();
    EXPECT_FALSE(service_.GetDownloadLib());
    // This must not count below zero. At -1 the next Init() would only get back to 0 and start
    // nothing.
    service_.Uninit(); // one too many
    EXPECT_EQ(service_.Init(), load_error::none);
    EXPECT_TRUE(service_.GetSyncEngine()); // the destructor stops it
}

TEST_F(download_service, leaves_nothing_running_when_it_cannot_start) {
    rlimit descriptors;
    getrlimit(RLIMIT_NOFILE, &descriptors);
    // The limit stops new descriptors only; open ones still work. The hard limit stays as it was,
    // because without privileges it could not be raised again.
    const rlimit none{0, descriptors.rlim_max}; // so the framework's library cannot be opened
    setrlimit(RLIMIT_NOFILE, &none);
    const load_error error = service_.Init();
    // Put back before anything is checked, so that the shortage touches nothing but Init().
    setrlimit(RLIMIT_NOFILE, &descriptors);
    EXPECT_EQ(error, load_error::init_failed);
    EXPECT_FALSE(service_.GetDownloadLib());
    EXPECT_FALSE(plugin_support::module_host);

    // The failed start has not been counted, so this one is again a first start and brings up the
    // engine.
    EXPECT_EQ(service_.Init(), load_error::none);
    EXPECT_TRUE(service_.GetSyncEngine());
}

TEST_F(download_service, listens_to_the_stand_in_until_it_ends) {
    const auto engine = make_object<stand_in_engine>();
    service_.use(engine);
    EXPECT_EQ(service_.Init(), load_error::none);
    EXPECT_EQ(service_.GetSyncEngine(), engine.get());
    // Calls this event on the registered sinks with 1 and 2; the second number arrives as the
    // total.
    engine->raise(&IHalvestaEvents::OnSpaceInfo, 1u, 2u);
    EXPECT_EQ(observer_->SpaceInfo.get().total, 2);
    service_.Uninit();
    // The test still holds the engine, so it can see that the service has withdrawn its sink.
    EXPECT_EQ(engine->sink_count(), 0);
}

// Writes down each call as text, in order, so that a test can compare the whole sequence at once.
class stand_in_update_control final : public platform::com_object<IUpdateCtrl> {
public:
    bool is_pending = false;
    std::vector<std::string> calls;

    HRESULT SetDataDirectory(const char16_t*) override { return add("folder"); }
    HRESULT SetMainWindow(std::intptr_t window) override { return add("window " + std::to_string(window)); }
    HRESULT StartUpdate(update_mode mode) override {
        return add("update " + std::to_string(static_cast<int>(mode)));
    }
    // The answer in started decides whether the caller goes on to StartUpdate().
    HRESULT CheckPendingInstall(std::int32_t* started) override {
        *started = is_pending;
        return add("install");
    }

private:
    HRESULT add(std::string call) {
        calls.push_back(std::move(call));
        return S_OK;
    }
};

TEST_F(download_service, looks_for_updates_unless_one_is_being_installed) {
    constexpr auto main_window = static_cast<platform::handle>(7);
    start_update_check(service_.services().update_control.get(), main_window); // there is none

    const auto control = make_object<stand_in_update_control>();
    // The engine is left empty and Init() is not called: the check needs the control alone.
    service_.use({}, control);
    start_update_check(service_.services().update_control.get(), main_window);
    // The window has to be known before an installation can start, and the search comes last, once
    // nothing is found pending.
    EXPECT_THAT(control->calls, ElementsAre("window 7", "install", "update 0"));

    control->calls.clear();
    control->is_pending = true;
    start_update_check(service_.services().update_control.get(), main_window);
    EXPECT_THAT(control->calls, ElementsAre("window 7", "install"));
}

} // namespace
} // namespace client
