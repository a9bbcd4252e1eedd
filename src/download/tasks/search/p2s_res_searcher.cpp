#include "download/tasks/search/p2s_res_searcher.h"

#include "plugin_support/base/assertion.h"
#include "plugin_support/host_access/peer_info.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/url/url_for_log.h"

#include <algorithm>
#include <limits>

namespace ferrant {
namespace {

using plugin_support::url_for_log;

constexpr std::uint32_t wanted_count = 10;
constexpr std::int64_t longest_doubled_wait = 128'000;
constexpr std::uint32_t seconds_of_a_day = 86'400;
constexpr std::int64_t least_size_threshold = 75 << 10;

std::int32_t read_setting(std::string_view key, std::int32_t fallback) {
    return plugin_support::module_setting.get_int("res_query", key, fallback);
}

std::int64_t read_seconds(std::string_view key, std::int32_t fallback) {
    return std::int64_t{read_setting(key, fallback)} * 1000;
}

} // namespace

p2s_res_searcher::p2s_res_searcher(search_terms terms, hub_query_owner& owner, searched_file* file)
    : terms_(std::move(terms)), owner_(owner), file_(file), urls_{{url_for_log(terms_.url)}},
      by_cid_(terms_.kind != query_kind::by_url), error_wait_(read_seconds("hub_error_wait_interval", 2)),
      redirect_wait_(read_seconds("redirect_wait_interval", 2)),
      download_wait_(read_seconds("download_3park_timeplice", 2)),
      flush_wait_(read_seconds("flush_3part_timeslice", 1)), max_errors_(read_setting("max_error_times", 10)),
      spare_seconds_(std::max(read_setting("3pds_spare_time_threshold", 20), 0)),
      size_threshold_(std::max(std::int64_t{read_setting("3pds_file_size_threshold", 1024)} << 10,
                               least_size_threshold)) {}

// A URL with a query often leads to another one, which the hub is more likely to know.
void p2s_res_searcher::start() {
    if (urls_.front().text.find('?') == std::string::npos) return query();
    state_ = AWAITING_REDIRECT;
    restart_timer(timer_query, plugin_support::timer_period(redirect_wait_), false);
}

void p2s_res_searcher::restart() {
    if (state_ == FINISHED) return;
    kill_timers();
    hub_query_handler_ = nullptr;
    state_ = IDLE;
    errors_ = 0;
    has_found_ = false;
    if (file_ && file_->size() > size_threshold_) start_cid_search();
}

void p2s_res_searcher::stop() {
    kill_timers();
    hub_query_handler_ = nullptr;
    state_ = FINISHED;
}

void p2s_res_searcher::on_timeout(std::uint32_t timer_id) {
    if (timer_id == timer_query)
        query();
    else
        continue_cid_search();
}

void p2s_res_searcher::add_redirect_url(std::string_view url) {
    if (state_ == AWAITING_REDIRECT) urls_.back().is_unknown = true; // the new one is asked about instead
    const bool is_next = std::ranges::all_of(urls_, &asked_url::is_unknown);
    urls_.push_back({url_for_log(url)});
    if (!is_next || (state_ != IDLE && state_ != AWAITING_REDIRECT)) return;
    url_index_ = urls_.size() - 1;
    if (state_ == IDLE) by_cid_ = false;
    query();
}

void p2s_res_searcher::on_query_result(bool found) {
    if (state_ != QUERYING) return;
    hub_query_handler_ = nullptr;
    state_ = IDLE;
    ++queries_;
    errors_ = 0;
    if (found) {
        has_found_ = true;
        kill_timer(timer_samples);
        return;
    }
    if (by_cid_ && terms_.kind != query_kind::by_cid) return;
    by_cid_ = false;
    urls_[url_index_].is_unknown = true;
    if (url_index_ + 1 < urls_.size()) {
        ++url_index_;
        query();
    } else if (should_search_by_cid()) {
        start_cid_search();
    }
}

void p2s_res_searcher::on_query_error(const hub_failure& failure) {
    if (state_ != QUERYING) return;
    hub_query_handler_ = nullptr;
    if (++errors_ >= max_errors_) return stop();
    if (error_wait_ < longest_doubled_wait) error_wait_ *= 2;
    if (failure.kind == hub_failure::asked_to_wait && failure.wait_seconds > 0 &&
        failure.wait_seconds < seconds_of_a_day)
        error_wait_ = std::int64_t{failure.wait_seconds} * 1000;
    state_ = AWAITING_RETRY;
    restart_timer(timer_query, plugin_support::timer_period(error_wait_), false);
}

void p2s_res_searcher::on_origin_ready() {
    is_origin_ready_ = true;
    if (state_ == AWAITING_REDIRECT)
        query();
    else if (should_search_by_cid())
        start_cid_search();
}

void p2s_res_searcher::on_origin_answered() {
    is_origin_ready_ = true;
    if (should_search_by_cid()) start_cid_search();
}

void p2s_res_searcher::query() {
    debug_assert(state_ != FINISHED);
    kill_timer(timer_query);
    state_ = QUERYING;
    hub_query_handler_ = get_hub_factory().create_query_handler(
        terms_.uses_main_hub ? hub_endpoint::main : hub_endpoint::issue, owner_);
    if (by_cid_)
        hub_query_handler_->query_hub_by_aux(make_cid_query());
    else
        hub_query_handler_->query_hub(make_url_query());
}

cmd_query p2s_res_searcher::make_url_query() const {
    return {.url = urls_[url_index_].text,
            .peer_id = plugin_support::get_peer_id(),
            .origin_url = url_index_ != 0 ? urls_.front().text : std::string(),
            .wanted_count = wanted_count,
            .connection_share = terms_.connection_share,
            .query_count = queries_,
            .referrer = url_for_log(terms_.referrer)};
}

cmd_query_by_aux p2s_res_searcher::make_cid_query() const {
    const bool is_for_task = terms_.kind == query_kind::by_url || terms_.kind == query_kind::by_cid;
    return {.cid = terms_.cid,
            .size = terms_.size,
            .text = is_for_task ? urls_[url_index_].text : terms_.extra_text,
            .peer_id = plugin_support::get_peer_id(),
            .origin_url = is_for_task && url_index_ != 0 ? urls_.front().text : std::string(),
            .wanted_count = wanted_count,
            .connection_share = terms_.connection_share,
            .query_count = queries_,
            .kind = terms_.kind,
            .is_for_sub_task = !is_for_task,
            .referrer = url_for_log(terms_.referrer)};
}

// Other sources must be worth the search: more than 4 GiB always are.
bool p2s_res_searcher::should_search_by_cid() const {
    if (!file_ || terms_.kind != query_kind::by_url || has_begun_cid_search_ || has_found_ ||
        state_ != IDLE || !is_origin_ready_ || file_->size() == 0)
        return false;
    const std::uint64_t missing = file_->missing_bytes();
    return missing > size_threshold_ && (missing > std::numeric_limits<std::uint32_t>::max() ||
                                         missing > (file_->download_speed() + 1ull) * spare_seconds_);
}

void p2s_res_searcher::start_cid_search() {
    has_begun_cid_search_ = true;
    if (!file_->has_received_samples()) file_->fetch_samples_first();
    continue_cid_search();
}

// Meanwhile a redirect may have led to another query, whose end this one awaits.
void p2s_res_searcher::continue_cid_search() {
    std::int64_t wait = download_wait_;
    if (state_ == IDLE && file_->has_received_samples()) {
        if (file_->has_stored_samples()) return compute_cid_and_query();
        file_->flush();
        wait = flush_wait_;
    }
    restart_timer(timer_samples, plugin_support::timer_period(wait), false);
}

void p2s_res_searcher::compute_cid_and_query() {
    if (file_->missing_bytes() == 0) return;
    const std::optional<content_id> cid = file_->compute_cid();
    has_begun_cid_search_ = cid.has_value();
    if (!cid) return;
    terms_.cid = *cid;
    terms_.size = file_->size();
    by_cid_ = true;
    query();
}

} // namespace ferrant
