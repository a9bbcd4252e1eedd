#pragma once

#include "download/hub_protocol/hub_factory.h"
#include "download/tasks/search/searched_file.h"
#include "plugin_support/framework_client/timeout_handler.h"

namespace ferrant {

struct search_terms {
    std::string url; // of the origin; empty for a sub-task without one
    std::string referrer;
    bool uses_main_hub = true;
    std::uint32_t connection_share = 0;

    query_kind kind = query_kind::by_url;
    // For any other kind.
    content_id cid{};
    std::uint64_t size = 0;
    std::string extra_text; // of a sub-task
};

// Asks the hub for further sources of one download: by its URL and those that it was redirected to, then by
// its CID, or by a given CID from the start. Failed queries are repeated. The owner receives each answer, and
// reports it here when it has applied it. Frame thread only.
class p2s_res_searcher final : private plugin_support::timeout_handler {
public:
    // Both must outlive it. Without a file it never turns from the URL to the CID.
    p2s_res_searcher(search_terms terms, hub_query_owner& owner, searched_file* file);

    void start();
    // Begins anew because the file has changed.
    void restart();
    // Ends the search for good.
    void stop();

    // What the owner reports.
    void add_redirect_url(std::string_view url);
    void on_query_result(bool found);
    void on_query_error(const hub_failure& failure);
    void on_origin_ready();    // it has answered
    void on_origin_answered(); // it has failed

    // Returns true while a query is under way or to follow. Waiting for the samples of the CID does not
    // count.
    bool is_searching() const { return state_ != IDLE && state_ != FINISHED; }
    bool is_query_done() const { return state_ == FINISHED; }
    // Returns true if the last query was by content id.
    bool is_by_cid() const { return by_cid_; }
    // Returns the URL that was last asked about, or an empty text after a query by content id.
    std::string query_url_text() const { return by_cid_ ? std::string() : urls_[url_index_].text; }

private:
    enum timer : std::uint32_t { timer_query = 11, timer_samples = 12 };
    enum query_state { IDLE, AWAITING_REDIRECT, QUERYING, AWAITING_RETRY, FINISHED };
    struct asked_url {
        std::string text;        // without login and session id
        bool is_unknown = false; // to the hub
    };

    void on_timeout(std::uint32_t timer_id) override;

    void query();
    cmd_query make_url_query() const;
    cmd_query_by_aux make_cid_query() const;

    bool should_search_by_cid() const;
    void start_cid_search();
    void continue_cid_search();
    void compute_cid_and_query();

    search_terms terms_;
    hub_query_owner& owner_;
    searched_file* const file_;

    std::vector<asked_url> urls_; // the origin's, then where it was redirected to
    std::size_t url_index_ = 0;   // of the one being asked about
    bool by_cid_;                 // the next query, or the last, is by content id

    query_state state_ = IDLE;
    std::unique_ptr<hub_query_handler> hub_query_handler_; // while QUERYING
    std::uint32_t queries_ = 0;                            // that were answered
    std::int32_t errors_ = 0;                              // in a row
    std::int64_t error_wait_;                              // in ms, as are all waits
    bool is_origin_ready_ = false;
    bool has_found_ = false;
    bool has_begun_cid_search_ = false;

    const std::int64_t redirect_wait_;
    const std::int64_t download_wait_;
    const std::int64_t flush_wait_;
    const std::int32_t max_errors_;
    const std::uint64_t spare_seconds_;
    const std::uint64_t size_threshold_;
};

} // namespace ferrant
