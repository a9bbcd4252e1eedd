#include "sync_engine/session/handlers/commit_handler.h"

#include "plugin_support/base/assertion.h"

#include <algorithm>

namespace halvesta {
namespace {

constexpr command_terms commit_terms{
    .name = "commit", .timeout = 300'000, .counter_prefix = 327, .keeps_connection = true};
constexpr std::uint32_t idle_time = 5'000;

} // namespace

cmd_halvesta_commit_handler::cmd_halvesta_commit_handler(const proxy_settings& proxy,
                                                         commit_listener& listener)
    : response_handler(commit_terms, proxy), listener_(listener) {}

void cmd_halvesta_commit_handler::send(commit_request commit) {
    static_cast<commit_request&>(queue_.emplace_back()) = std::move(commit);
    send_next();
}

bool cmd_halvesta_commit_handler::is_pending(std::string_view action_id) const {
    if (queue_.empty()) return false;
    const std::vector<commit_record>& records = queue_.front().records;
    return std::ranges::find(records, action_id, &commit_record::action_id) != records.end();
}

void cmd_halvesta_commit_handler::give_up() {
    on_timeout(is_busy() ? timer_answer : timer_idle);
}

void cmd_halvesta_commit_handler::reset() {
    queue_.clear();
    response_handler::reset();
}

void cmd_halvesta_commit_handler::send_next() {
    if (is_busy()) return;
    if (queue_.empty()) {
        restart_timer(timer_idle, idle_time, false);
    } else {
        kill_timer(timer_idle);
        send_with_timeout(queue_.front());
    }
}

template <class Report>
void cmd_halvesta_commit_handler::finish_front(Report report) {
    debug_assert(!queue_.empty());
    const commit_request finished = std::move(queue_.front());
    queue_.pop_front();
    const std::weak_ptr<bool> lifetime = lifetime_;
    report(finished);
    if (!lifetime.expired()) send_next();
}

void cmd_halvesta_commit_handler::on_ok(const cmd_halvesta_commit_resp& response) {
    finish_front([&](const commit_request&) { listener_.on_commit_ok(response); });
}

void cmd_halvesta_commit_handler::on_failed(command_failure failure,
                                            const cmd_halvesta_commit_resp* response) {
    finish_front(
        [&](const commit_request& commit) { listener_.on_commit_failed(failure, response, commit); });
}

void cmd_halvesta_commit_handler::on_timeout(std::uint32_t timer_id) {
    timer_id == timer_idle ? close_connection() : response_handler::on_timeout(timer_id);
}

} // namespace halvesta
