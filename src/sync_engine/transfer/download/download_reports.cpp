#include "sync_engine/transfer/download/download_reports.h"

#include "sync_engine/base/numbers.h"
#include "sync_engine/session/commands/server_results.h"
#include "sync_engine/session/handlers/stat_counters.h"

namespace halvesta {
namespace {

constexpr std::uint32_t failed = 200'000;  // and the download service's error
constexpr std::uint32_t stalled = 300'000; // and the file server's reason, or why there is none

void add(const std::string& content, std::string_view code) {
    ++download_counters[content + '-' + std::string(code)];
}

void add_failure(const std::string& content, std::uint32_t code) {
    add(content, "331_" + std::to_string(code));
}

} // namespace

void download_reports::count_verified(const std::string& gcid) {
    add(hex_encode(gcid), "33101");
}

void download_reports::count_mismatch(const std::string& gcid) {
    add(hex_encode(gcid), "33102");
}

void download_reports::count_failure(const std::string& gcid, std::int32_t error) {
    add_failure(hex_encode(gcid), failed + static_cast<std::uint32_t>(error));
}

void download_reports::ask_reason(const download_task& task,
                                  std::function<void(download_refusal)> on_answer) {
    const plugin_support::url_record url = task.url();
    if (url.is_empty()) return;
    const server_address server{url.host, static_cast<std::uint16_t>(url.port)};
    download_error_listener& listener = *this;
    questions_.push_back(
        {std::make_unique<get_download_error>(server, http_, listener), std::move(on_answer)});
    questions_.back().request->request({url.path, hex_encode(task.content_id())});
}

void download_reports::on_download_error(get_download_error& request, download_error_status status) {
    const bool is_answered = status == download_error_status::answered;
    add_failure(request.get_query().key,
                stalled + (is_answered ? request.result() : static_cast<std::uint32_t>(status)));
    const auto asked = std::ranges::find_if(
        questions_, [&](const question& each) { return each.request.get() == &request; });
    const std::function<void(download_refusal)> on_answer = std::move(asked->on_answer);
    const download_refusal reason = request.result() == result_content_missing ? download_refusal::missing
                                    : request.is_unreachable()                 ? download_refusal::unreachable
                                                                               : download_refusal::other;
    questions_.erase(asked);
    on_answer(reason);
}

} // namespace halvesta
