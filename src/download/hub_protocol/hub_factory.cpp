/*
 * Keeps the current choice of hub factory and supplies one that works without a hub. One static
 * object acts as factory, as command handler for both endpoints and as report handler. Query
 * handlers are made per owner, and post an empty result that reaches the owner through the usual
 * callback.
 */
#include "download/hub_protocol/hub_factory.h"

namespace ferrant {
namespace {

class silent_query_handler final : public hub_query_handler {
public:
    using hub_query_handler::hub_query_handler;

    void query_hub(const cmd_query&) override { post_result({.kind = query_kind::by_url}); }
    // Echoes the kind, so that a sub_task query yields a sub_task result; with no CID in it,
    // knows_file() is false.
    void query_hub_by_aux(const cmd_query_by_aux& query) override { post_result({.kind = query.kind}); }
    void query_hub_by_aux(const cmd_query_auxiliary&) override {
        post_result({.kind = query_kind::auxiliary});
    }
};

class silent_hub final : public hub_factory, hub_cmd_tcp_handler, statistic_report_handler {
    bool has_hub() const override { return false; }
    hub_cmd_tcp_handler& commands(hub_endpoint) override { return *this; }
    statistic_report_handler& reports() override { return *this; }
    std::unique_ptr<hub_query_handler> create_query_handler(hub_endpoint, hub_query_owner& owner) override {
        return std::make_unique<silent_query_handler>(owner);
    }

    void send_insert_server(cmd_insert_server) override {}
    void send_vote_urlinfo(cmd_vote_urlinfo) override {}
    void send_report_change_ex(cmd_report_change_ex) override {}
    void send_report_host(cmd_report_host) override {}
    void send_report_correction(cmd_report_correction) override {}
    void send_insert_url_aux_info(cmd_insert_url_aux_info) override {}

    void send_report(cmd_report_dwstat) override {}
    void send_report(cmd_report_abnormal) override {}
    void send_report(cmd_report_download_failure) override {}
    void send_report(cmd_report_res_quality) override {}
};

silent_hub built_in;
std::unique_ptr<hub_factory> replacement;

} // namespace

hub_factory& get_hub_factory() {
    return replacement ? *replacement : built_in;
}

void set_hub_factory(std::unique_ptr<hub_factory> factory) {
    // This destroys the previous replacement, so references got from it, including its shared
    // handlers, must not be used afterwards.
    replacement = std::move(factory);
}

} // namespace ferrant
