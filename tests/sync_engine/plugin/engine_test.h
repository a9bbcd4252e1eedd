#pragma once

#include "interfaces/host/download_lib.h"
#include "interfaces/host/setting.h"
#include "interfaces/sync/halvesta.h"
#include "plugin_support/com/module.h"
#include "support/environment.h"
#include "support/storage_service.h"
#include "sync_engine/event_log.h"

#include <gmock/gmock.h>

// A host with the engine, data folders and a storage service of their own. The host does not run until
// `start_host`.
class engine_test : public testing::Test {
protected:
    engine_test();
    ~engine_test() override { stop_host(); }

    template <class I>
    com_ptr<I> host_service(const guid& id = I::iid) const {
        com_ptr<I> found;
        host_->QueryObject(id, found.out_void());
        return found;
    }
    void set(const char* key, const std::string& value, const char* section = "halvesta") const;

    // Starts the host and the engine, with an empty log.
    void start_host();
    void stop_host();

    HRESULT open(const char16_t* name) const { return engine_->OpenAccountData(accounts_.c_str(), name); }

    // These wait until the engine has succeeded.
    void sign_up(const char16_t* name = u"anna");
    void log_in(const char16_t* name = u"anna"); // opens the account first
    void start_syncing();                        // of a new account, up to the answers of its first pings

    // Returns when all calls so far have been carried out.
    void settle() const;
    // Advances the clock and lets the due timers fire. A request that is under way may time out.
    void pass(std::uint32_t milliseconds) const;

    void set_switches(const std::string& lines) const { service_.set_switches(lines); }
    void wait_for_late_answer(const std::string& request) const {
        wait_for_log(request + ": the answer is late");
    }
    void wait_for_log(const std::string& line) const;       // of the service
    void commit_elsewhere(const std::string& folder) const; // as another client of "anna"

    // Each returns what the engine's getter gives.
    std::string stored_account() const; // "name:digest length", and "!" in front unless it succeeds
    std::u16string stored_folder() const;

    storage_service service_{"--may-switch"};
    const scratch_folder data_;
    const std::u16string accounts_ = platform::to_utf16(data_.path("accounts"));
    const std::u16string sync_folder_ = platform::to_utf16(data_.path("sync"));
    const environment environment_{{"XDG_CONFIG_HOME", "XDG_DATA_HOME", "LC_ALL", "LC_MESSAGES", "LANG"},
                                   {{"XDG_CONFIG_HOME", data_.native()}, {"XDG_DATA_HOME", data_.native()}}};
    const plugin_support::module_object<IDownloadLib> host_{"Pindrel.dll", CLSID_DownloadLib};
    com_ptr<IHalvesta2> engine_; // while the host runs
    com_ptr<event_log> log_;
    std::function<void(const std::string& line)> on_event_ = [](auto&) {}; // of the next log
};
