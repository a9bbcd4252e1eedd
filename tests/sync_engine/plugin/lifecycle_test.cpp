// Loading and unloading the plug-in, whatever it is doing.
#include "interfaces/host/zu_data.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "sync_engine/plugin/engine_test.h"

#include <latch>
#include <thread>

namespace {

using plugin_support::STRING_EX;
using testing::Each;

class lifecycle : public engine_test {
protected:
    // Calls every method that leaves a session undisturbed, and returns the results.
    std::vector<HRESULT> call_harmless_methods(IHalvesta2& engine) const {
        std::string text;
        plugin_support::CStringSetter setter(&text);
        platform::unique_bstr folder;
        const transfer_list* transfers = nullptr;
        proxy_record proxy{};
        std::int32_t number = 0;
        com_ptr<IZuData> record;
        host_->CreateObject(CLSID_ZuData, IZuData::iid, record.out_void());
        const statistics_holder holder{.record = record.get()};
        // A braced list is evaluated in order. GetProxy therefore fills the record that SetProxy
        // hands back, and Resume undoes Pause. Resume also comes last, so back() gives its result.
        return {engine.GetAccount(&setter, &setter),
                engine.GetSyncFolder(folder.out()),
                engine.GetTransferList(&transfers),
                engine.GetProxy(&proxy, &number),
                engine.SetProxy(&proxy, 0),
                engine.GetUploadSpeedLimit(&number),
                engine.GetDownloadSpeedLimit(&number),
                engine.Reserved8(),
                engine.Reserved9(),
                engine.Reserved17(0),
                engine.OpenAccountData(accounts_.c_str(), u"anna"),
                engine.Start(),
                engine.SetUploadSpeedLimit(50),
                engine.SetDownloadSpeedLimit(50),
                engine.SetSyncFolder(sync_folder_.c_str()),
                engine.ReportStatistics(&holder, 1),
                engine.Pause(),
                engine.Resume()};
    }
};

TEST_F(lifecycle, an_engine_that_is_held_beyond_its_unload_refuses_every_call) {
    start_host();
    start_syncing();
    // This reference keeps the old object alive after the host has let go of the plug-in.
    const com_ptr<IHalvesta2> old = engine_;
    EXPECT_THAT(call_harmless_methods(*old), Each(S_OK));
    // COM identity: asking for IUnknown has to give the same pointer whichever interface the
    // question starts from.
    EXPECT_EQ(old.as<IHalvesta1>().as<IUnknown>(), old.as<IUnknown>());

    ASSERT_EQ(host_->UnloadPlugin(STRING_EX("Halvesta.dll")), S_OK);
    // Asking for the service loads the plug-in again; the new engine has to work while the old one
    // still exists.
    const com_ptr<IHalvesta> loaded_again = host_service<IHalvesta>();
    ASSERT_TRUE(loaded_again);
    EXPECT_EQ(loaded_again->Reserved8(), S_OK);

    EXPECT_THAT(call_harmless_methods(*old), Each(S_FALSE));
    const std::vector others{old->Login(u"a", u"b"),    old->LoginWithDigest(0, "", 0, ""),
                             old->Register(u"a", u"b"), old->RequestAuthCode(),
                             old->ResetSyncData(),      old->CloseAccountData(),
                             old->ForgetPassword()};
    EXPECT_THAT(others, Each(S_FALSE));
    EXPECT_EQ(old->Advise(log_.get()), E_UNEXPECTED);
    // Unlike Advise, Unadvise still succeeds, so a client can detach its sink after the unload.
    EXPECT_EQ(old->Unadvise(log_.get()), S_OK);
}

TEST_F(lifecycle, the_engine_does_not_load_without_the_download_service) {
    ASSERT_EQ(host_->Init(STRING_EX("Sibbet.dll;{B86C153E-836B-489B-A333-930A7F22A1D4};"
                                    "Halvesta.dll;{B15875F3-B715-4F50-AECD-B4764D5C21B5}")),
              S_OK);
    EXPECT_FALSE(host_service<IHalvesta>());
    // start_host calls Init itself, so this start has to be ended first. The full start then shows
    // that the refused load does no lasting harm.
    host_->Uninit();
    start_host();
}

// The parameter names the request that is under way.
class interrupted : public lifecycle, public testing::WithParamInterface<std::string> {
protected:
    // Login serves two parameters, because the switch set by the test decides which of its
    // requests is held back. For "ping" and "update", a commit by another client makes the engine
    // ask. "activation" does not get here, as the test skips this call for it.
    void cause_request() {
        const std::string& request = GetParam();
        if (request == "getstring" || request == "login")
            engine_->Login(u"anna", u"secret");
        else if (request == "register")
            engine_->Register(u"bert", u"secret");
        else if (request == "authcode")
            engine_->RequestAuthCode();
        else
            commit_elsewhere("/news");
    }
};

TEST_P(interrupted, the_host_stops_while_another_thread_calls_and_then_starts_again) {
    start_host();
    const std::string hold_back = GetParam() + " late 600000 x1";
    if (GetParam() == "activation") set_switches(hold_back); // it follows the registration by itself
    start_syncing();
    if (GetParam() != "activation") {
        set_switches(hold_back);
        cause_request();
    }
    // Only now is the request known to be under way, so the stop below really interrupts it.
    wait_for_late_answer(GetParam());

    std::latch calling(1);
    // The thread captures its own copy of the pointer, since stop_host clears engine_ while the
    // thread is still calling.
    std::jthread caller([&, engine = engine_] {
        EXPECT_THAT(call_harmless_methods(*engine), Each(S_OK));
        // The main thread stops the host only after this, so the round above has to succeed as a
        // whole.
        calling.count_down();
        // The stop may fall in the middle of a round, so mixed results are accepted here. Once
        // Resume, the last call, is refused, the whole of the next round has to be refused.
        while (call_harmless_methods(*engine).back() == S_OK) {
        }
        EXPECT_THAT(call_harmless_methods(*engine), Each(S_FALSE));
    });
    calling.wait();
    stop_host();
    caller.join();

    start_host();
    // No sign_up is needed: the service outlives the host and still knows "anna" from
    // start_syncing.
    log_in();
    engine_->Start();
    log_->next("space");
}

INSTANTIATE_TEST_SUITE_P(each, interrupted,
                         testing::Values("getstring", "login", "authcode", "ping", "update", "register",
                                         "activation"),
                         [](const auto& test) { return test.param; });

} // namespace
