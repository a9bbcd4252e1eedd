// Reports on their whole way, through the tracker agent to the statistics server and back.
#include "peers/service_peers.h"
#include "plugins/stat/statistics_host.h"

#include <future>

namespace zu_stat {
namespace {

struct server {
    service_peers server_{"--constant 7"};
};

class reports : public testing::Test, protected server, protected statistics_host {
protected:
    reports() : statistics_host(server_.client_settings()) {}

    // Reports the source, and returns what it gets for that.
    std::string reply_to(const com_ptr<scripted_source>& source) {
        std::promise<void> replied;
        source->on_reply = [&] { replied.set_value(); };
        service_->AddStatObject(source.get());
        EXPECT_EQ(service_->ReportStatObject(report_id, source.get()), S_OK);
        replied.get_future().wait();
        service_->RemoveStatObject(source.get());
        return source->replies.back();
    }
};

TEST_F(reports, reach_the_server_and_its_reply_the_source) {
    const auto source = make_source("source");
    for (const char* wrapped : {"0", "1"}) {
        store_settings(*query_service<ISetting>(), {{"system/wrap_with_http", wrapped}});
        server_.set({{"server", "statistics"}, {"result_data", {{"value", 4}}}, {"compressed", true}});
        start_with_agent();
        EXPECT_EQ(reply_to(source), "0 4");
        server_.set({{"server", "statistics"}, {"constant", 8}});
        EXPECT_EQ(reply_to(source), "-1 0");
        stop();
    }
    for (const nlohmann::json& request : server_.requests("statistics")) {
        EXPECT_FALSE(request.contains("refused")) << request;
        EXPECT_EQ(request["peer_id"].get<std::string>().size(), 16);
        EXPECT_EQ(request["module_name"], "source");
        EXPECT_EQ(request["stat_data_name"], "source_record");
        EXPECT_EQ(request["stat_data"]["value"], 3);
    }
}

TEST_F(reports, do_not_keep_the_plugin_waiting_for_a_silent_server) {
    server_.set({{"server", "statistics"}, {"silent", true}});
    start_with_agent();
    for (int i = 0; i < 100; ++i) report("module", "record");
    server_.wait_for_request("statistics");
    stop();
    EXPECT_EQ(server_.requests("statistics").size(), 1);
}

} // namespace
} // namespace zu_stat
