#include "client/dialogs/common/engine_results.h"

#include "client/messages.h"
#include "client/text/locale.h"

#include <algorithm>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t {
    timed_out = 218,
    refused = 220,
    account_invalid = 222,
    unreachable = 302,
};
} // namespace text_id

struct login_failure {
    std::int32_t code;
    std::uint32_t text;
};

constexpr login_failure login_failures[] = {
    {static_cast<std::int32_t>(sync_result::refused), text_id::refused},
    {static_cast<std::int32_t>(sync_result::unreachable), text_id::unreachable},
    {static_cast<std::int32_t>(sync_result::timed_out), text_id::timed_out},
    {static_cast<std::int32_t>(sync_result::server_error), shared_text::service_failed},
    {static_cast<std::int32_t>(sync_result::account_invalid), text_id::account_invalid},
    {other_failure, shared_text::service_failed},
};

platform::unique_handle create_receiver(std::uint32_t number, std::function<void(int)> receive) {
    return platform::create_window(
        "", "", [number, receive = std::move(receive)](const platform::window_message& message) {
            if (message.number == number) receive(static_cast<std::int16_t>(message.second));
        });
}

} // namespace

login_results::login_results(SyncObserver& observer, ui_mode dialog, std::function<void(int)> receive)
    : observer_(observer), window_(create_receiver(login_page_result, std::move(receive))),
      receiver_(dialog == ui_mode::login_page ? observer.LoginPageDlg : observer.AutoLoginFailDialog) {
    receiver_ = window_.get();
    observer_.CurrentUiMode = dialog;
}

login_results::~login_results() {
    observer_.CurrentUiMode = ui_mode::main_window;
    receiver_ = platform::handle::none;
}

std::uint32_t login_error(int code) {
    const auto* const found = std::ranges::find(login_failures, code, &login_failure::code);
    return found == std::end(login_failures) ? 0 : found->text;
}

register_results::register_results(SyncObserver& observer, std::function<void(int)> receive)
    : observer_(observer), window_(create_receiver(register_result_message, std::move(receive))) {
    observer_.RegisterPageDlg = window_.get();
}

register_results::~register_results() {
    observer_.RegisterPageDlg = platform::handle::none;
}

} // namespace client
