/*
 * Gives each engine test a host, an engine and a local storage service, and the steps that bring
 * them to a known state. The constructor writes the settings before the host runs; start_host then
 * initialises the host, fetches the engine and attaches a log, and stop_host undoes this in
 * reverse. Tests act on the engine and read its events from the log, while settle, pass and
 * wait_for_log bring the test in step with the host's thread, the shifted clock and the service.
 */
#include "sync_engine/plugin/engine_test.h"

#include "interfaces/host/stat_dat.h"
#include "platform/threads/clock.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"

#include <filesystem>
#include <thread>

using plugin_support::STRING_EX;

engine_test::engine_test() {
    std::filesystem::create_directory(data_.native() / "sync");
    for (const char* server : {"conn", "ping", "reg", "web"})
        set(("halvesta_" + std::string(server) + "_server").c_str(), "127.0.0.1");
    set("port", std::to_string(service_.port()));
    set("ping_udp_port", std::to_string(service_.udp_port()));
    // On the usual port it would get the notices for engines that had it before, and ping more often.
    EXPECT_EQ(host_service<IStatDat>()->SetInt64(STRING_EX("halvesta"), STRING_EX("udp_bind_port"),
                                                 service_.udp_port() + 1),
              S_OK);
}

void engine_test::set(const char* key, const std::string& value, const char* section) const {
    EXPECT_EQ(host_service<ISetting>()->SetString(STRING_EX(section), STRING_EX(key), STRING_EX(value)),
              S_OK);
}

void engine_test::start_host() {
    EXPECT_EQ(host_->Init({}), S_OK);
    engine_ = host_service<IHalvesta>().as<IHalvesta2>();
    if (!engine_) {
        // With engine_ null, stop_host returns early, so the host has to be shut down here.
        host_->Uninit();
        throw std::runtime_error("the engine did not load");
    }
    log_ = platform::make_object<event_log>();
    // The handler is taken from on_event_ now, so a test has to set on_event_ before start_host.
    log_->on_event = on_event_;
    engine_->Advise(log_.get());
}

void engine_test::stop_host() {
    // Makes a second call harmless: a test or a derived destructor may stop the host before the
    // base destructor does.
    if (!engine_) return;
    engine_->Unadvise(log_.get());
    engine_ = nullptr;
    host_->Uninit();
}

void engine_test::sign_up(const char16_t* name) {
    engine_->Register(name, u"secret");
    EXPECT_EQ(log_->next("register"), "register 150");
}

void engine_test::log_in(const char16_t* name) {
    EXPECT_EQ(open(name), S_OK);
    // Starting with the time-out result lets the loop run at once; any other result ends it, and
    // ten time-outs in a row fail the check below.
    std::string result = "result 5"; // a time-out, which a fast clock makes likely on a busy machine
    for (int tries = 0; tries < 10 && result == "result 5"; ++tries) {
        engine_->Login(name, u"secret");
        result = log_->next_result();
    }
    EXPECT_EQ(result, "result 0");
}

void engine_test::start_syncing() {
    sign_up();
    log_in();
    engine_->SetSyncFolder(sync_folder_.c_str());
    engine_->Start();
    log_->next("space"); // the start
    log_->next("space"); // the end of the scan
    settle();
}

void engine_test::settle() const {
    // No such plug-in is loaded, so the refusal changes nothing; waiting for it is the point.
    EXPECT_EQ(host_->UnloadPlugin(STRING_EX("none")), E_UNEXPECTED); // decided on the frame thread
}

void engine_test::pass(std::uint32_t milliseconds) const {
    // Calls made earlier are carried out at the old time, before the clock jumps.
    settle();
    platform::set_tick64(platform::tick64() + milliseconds);
    for (int i = 0; i < 30; ++i) settle(); // one timer fires before each message
}

void engine_test::wait_for_log(const std::string& line) const {
    // Uses the real clock, which pass does not move.
    const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(2); // pings are rarer
    while (service_.protocol_errors().find(line) == std::string::npos) {
        if (std::chrono::steady_clock::now() > end)
            throw std::runtime_error("the service has not logged \"" + line + '"');
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
}

void engine_test::commit_elsewhere(const std::string& folder) const {
    const std::string command = "/usr/bin/python3 -B " TESTS_FOLDER "/sync_engine/plugin/commit_folder.py " +
                                std::to_string(service_.port()) + " anna secret " + folder;
    EXPECT_EQ(std::system(command.c_str()), 0);
}

std::string engine_test::stored_account() const {
    std::string name, digest;
    plugin_support::CStringSetter name_setter(&name), digest_setter(&digest);
    const HRESULT result = engine_->GetAccount(&name_setter, &digest_setter);
    // A getter that fails with nothing stored gives "!:0"; a name without a digest gives
    // "!anna:0".
    return (result == S_OK ? "" : "!") + name + ':' + std::to_string(digest.size());
}

std::u16string engine_test::stored_folder() const {
    platform::unique_bstr folder;
    const HRESULT result = engine_->GetSyncFolder(folder.out());
    // The result has to agree with the output: S_OK comes with a string, S_FALSE without one.
    EXPECT_EQ(result, folder ? S_OK : S_FALSE);
    return std::u16string(platform::view(folder.get()));
}
