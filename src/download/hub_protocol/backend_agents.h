// The senders of the download manager's commands to the hub, which all of its tasks share.
#pragma once

#include "download/hub_protocol/cmd_report_res_quality.h"

#include <memory>

namespace ferrant {

// Takes the reports for the hub's statistics endpoint.
class statistic_report_handler {
public:
    virtual ~statistic_report_handler() = default;
    virtual void send_report(cmd_report_res_quality report) = 0;
};

// Returns the handler that was set. The built-in one drops every report, because no hub has an address.
std::shared_ptr<statistic_report_handler> get_statistic_report_handler();
void set_statistic_report_handler(std::shared_ptr<statistic_report_handler> handler);

// Destroys the senders. Call it when the plug-in is unloaded, before the back agent is released.
void release_backend_agents();

} // namespace ferrant
