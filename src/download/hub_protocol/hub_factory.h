// The hub knows which servers have a file, and what its content ids are. No hub has an address: the built-in
// factory answers each query with nothing, at once, and drops every report. Another one can take its place.
#pragma once

#include "download/hub_protocol/hub_query_handler.h"

namespace ferrant {

enum class hub_endpoint { main, issue };

// Sends commands to one endpoint. Nobody waits for an answer.
class hub_cmd_tcp_handler {
public:
    virtual ~hub_cmd_tcp_handler() = default;

    virtual void send_insert_server(cmd_insert_server command) = 0;
    virtual void send_vote_urlinfo(cmd_vote_urlinfo command) = 0;
    virtual void send_report_change_ex(cmd_report_change_ex command) = 0;
    virtual void send_report_host(cmd_report_host command) = 0;
    virtual void send_report_correction(cmd_report_correction command) = 0;
    virtual void send_insert_url_aux_info(cmd_insert_url_aux_info command) = 0;
};

// Sends reports to the main endpoint's statistics, also those of tasks that use the issue hub.
class statistic_report_handler {
public:
    virtual ~statistic_report_handler() = default;

    virtual void send_report(cmd_report_dwstat report) = 0;
    virtual void send_report(cmd_report_abnormal report) = 0;
    virtual void send_report(cmd_report_download_failure report) = 0;
    virtual void send_report(cmd_report_res_quality report) = 0;
};

// Makes what the library uses to reach the hub. Frame thread only.
class hub_factory {
public:
    virtual ~hub_factory() = default;

    // Returns false if everything that is sent is dropped, so that nobody needs to collect it.
    virtual bool has_hub() const { return true; }
    // The two shared handlers belong to the factory.
    virtual hub_cmd_tcp_handler& commands(hub_endpoint endpoint) = 0;
    virtual statistic_report_handler& reports() = 0;
    virtual std::unique_ptr<hub_query_handler> create_query_handler(hub_endpoint endpoint,
                                                                    hub_query_owner& owner) = 0;
};

hub_factory& get_hub_factory();
// Replaces the factory; null stands for the built-in one. Call it while no task runs.
void set_hub_factory(std::unique_ptr<hub_factory> factory);

} // namespace ferrant
