#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/sync/halvesta.h"
#include "interfaces/sync/halvesta_events.h"
#include "options.h"
#include "platform/threads/message_queue.h"

namespace sync_driver {

// Takes the engine from registering through logging in to syncing, and retries what may pass. It calls the
// engine only from the thread that created it, and never inside an event.
class driver {
public:
    // `folder` is the sync folder in the engine's form.
    driver(IHalvesta2& engine, const options& wanted, const std::string& folder);
    ~driver();

    // Returns when the input says "quit" or the handle is signalled. Throws a std::runtime_error with the
    // reason if the engine cannot go on.
    void run(platform::handle quit_request);

private:
    class event_sink;
    using step = void (driver::*)();

    void open_account();
    void register_account() { check(engine_.Register(account_.c_str(), password_.c_str()), "register"); }
    void log_in() { check(engine_.Login(account_.c_str(), password_.c_str()), "log in"); }
    void retry_later(step what);
    // Returns true if the engine has accepted a call. Otherwise the run fails, since no event will follow.
    bool check(HRESULT result, const std::string& request);

    void on_line(const std::string& line);
    void on_register_result(register_result result);
    void on_sync_result(sync_result result);

    IHalvesta2& engine_;
    const bool registers_;
    const std::u16string account_, password_, folder_;
    const platform::handle queue_ = platform::current_message_queue();
    const com_ptr<IHalvestaEvents> sink_;

    platform::unique_handle retry_timer_; // exists while a retry is due
    step retry_ = nullptr;
    bool started_ = false;
    bool quits_ = false;
    std::string failure_; // why the engine cannot go on
};

} // namespace sync_driver
