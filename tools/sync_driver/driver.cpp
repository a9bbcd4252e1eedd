#include "driver.h"

#include "event_printer.h"
#include "input_lines.h"
#include "platform/text/text.h"
#include "plugin_support/files/folders.h"

#include <iostream>
#include <stdexcept>
#include <vector>

namespace sync_driver {
namespace {

constexpr std::uint32_t retry_delay = 10'000;

} // namespace

// Prints the events, and passes those that need an answer to the driver's thread. It does not touch the
// driver itself, because an event may still be running when that is destroyed.
class driver::event_sink final : public event_printer {
public:
    explicit event_sink(driver& owner) : owner_(&owner), queue_(owner.queue_) {}

    HRESULT OnSyncResult(sync_result result, const char16_t* text) override {
        event_printer::OnSyncResult(result, text);
        return post([owner = owner_, result] { owner->on_sync_result(result); });
    }
    HRESULT OnRegisterResult(register_result result, const char16_t* text) override {
        event_printer::OnRegisterResult(result, text);
        return post([owner = owner_, result] { owner->on_register_result(result); });
    }
    HRESULT OnDatabaseError() override {
        event_printer::OnDatabaseError();
        return post([owner = owner_] { owner->failure_ = "a database of the account is damaged"; });
    }

private:
    HRESULT post(std::function<void()> action) const {
        return platform::post_message(queue_, owner_, std::move(action)) ? S_OK : E_FAIL;
    }

    driver* const owner_;
    const platform::handle queue_;
};

driver::driver(IHalvesta2& engine, const options& wanted, const std::string& folder)
    : engine_(engine), registers_(wanted.registers), account_(platform::to_utf16(wanted.account)),
      password_(platform::to_utf16(wanted.password)), folder_(platform::to_utf16(folder)),
      sink_(platform::make_object<event_sink>(*this)) {
    engine_.Advise(sink_.get());
}

driver::~driver() {
    engine_.Unadvise(sink_.get());
    platform::discard_messages(this);
}

void driver::run(platform::handle quit_request) {
    const input_lines input(
        [this](std::string line) { platform::post_message(queue_, this, [this, line] { on_line(line); }); });
    open_account();
    registers_ ? register_account() : log_in();

    while (!quits_ && failure_.empty()) {
        std::vector<platform::handle> events{quit_request, queue_};
        if (retry_timer_) events.push_back(retry_timer_.get());
        const auto [status, index] = platform::wait_any(events);
        if (status != platform::wait_status::signalled) throw std::runtime_error("cannot wait for events");
        if (events[index] == quit_request) return;
        if (events[index] == queue_) {
            platform::dispatch_messages();
        } else {
            retry_timer_.reset();
            (this->*retry_)();
        }
    }
    if (!failure_.empty()) throw std::runtime_error(failure_);
}

void driver::open_account() {
    const std::u16string root = platform::to_utf16(plugin_support::get_app_data_dir(true, false) + "account");
    if (engine_.OpenAccountData(root.c_str(), account_.c_str()) != S_OK)
        throw std::runtime_error("the account's data cannot be opened");
}

void driver::retry_later(step what) {
    retry_ = what;
    retry_timer_ = platform::create_timer(retry_delay);
    if (!retry_timer_) failure_ = "cannot set a timer";
}

bool driver::check(HRESULT result, const std::string& request) {
    if (result != S_OK) failure_ = "the engine refuses to " + request;
    return result == S_OK;
}

void driver::on_line(const std::string& line) {
    if (line == "pause")
        check(engine_.Pause(), "pause");
    else if (line == "resume")
        check(engine_.Resume(), "resume");
    else if (line == "quit")
        quits_ = true;
    else if (!line.empty())
        std::cerr << "sync_driver: the commands are pause, resume and quit" << std::endl;
}

void driver::on_register_result(register_result result) {
    switch (result) {
    case register_result::accepted:
    case register_result::name_taken: return log_in();
    case register_result::failed: return retry_later(&driver::register_account);
    case register_result::refused: failure_ = "the service refuses the registration";
    }
}

void driver::on_sync_result(sync_result result) {
    switch (result) {
    case sync_result::logging_in: return;
    case sync_result::logged_in:
        retry_timer_.reset();
        if (std::exchange(started_, true)) return;
        if (check(engine_.SetSyncFolder(folder_.c_str()), "take the folder")) check(engine_.Start(), "start");
        return;
    case sync_result::unreachable:
    case sync_result::timed_out:
    case sync_result::server_error: return retry_later(&driver::log_in);
    case sync_result::refused: failure_ = "the account is unknown, or the password is wrong"; return;
    case sync_result::account_invalid: failure_ = "the service says that the account is not valid";
    }
}

} // namespace sync_driver
