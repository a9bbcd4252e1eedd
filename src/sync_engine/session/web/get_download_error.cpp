#include "sync_engine/session/web/get_download_error.h"

#include "plugin_support/wire/byte_stream.h"

namespace halvesta {
namespace {

constexpr std::uint32_t timer_answer = 0;
constexpr std::uint32_t answer_timeout = 10'000;

} // namespace

void get_download_error::request(download_query query) {
    query_ = std::move(query);
    result_ = 0;
    is_unreachable_ = false;
    restart_timer(timer_answer, answer_timeout, false);
    start_get(query_.path + "&pc=check_error");
}

void get_download_error::on_reply(std::string body) {
    close_connection();
    if (body.size() != sizeof result_)
        return listener_.on_download_error(*this, download_error_status::bad_answer);
    result_ = plugin_support::network_order(plugin_support::byte_stream(body.data(), body.size()).read_u32());
    listener_.on_download_error(*this, download_error_status::answered);
}

void get_download_error::on_failure(const request_failure& failure) {
    is_unreachable_ = is_server_unreachable(failure);
    const bool timed_out = failure.code == plugin_support::request_error::timed_out;
    listener_.on_download_error(*this,
                                timed_out ? download_error_status::timed_out : download_error_status::failed);
}

} // namespace halvesta
