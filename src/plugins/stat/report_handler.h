#pragma once

#include "interfaces/servers/back_agent.h"
#include "interfaces/servers/command_sender.h"
#include "plugins/stat/cmd_report_statistic.h"

namespace zu_stat {

// Sends reports to the statistics server, over one sender of the tracker agent. Frame thread only.
class report_handler {
public:
    // Without an agent every report fails.
    report_handler(com_ptr<IBackAgent> agent, std::string peer_id)
        : agent_(std::move(agent)), peer_id_(std::move(peer_id)) {}
    report_handler(const report_handler&) = delete;
    report_handler& operator=(const report_handler&) = delete;
    ~report_handler(); // drops all reports without a reply

    // The receivers may be called from inside this call, if the report fails at once.
    void send_report(const stat_record& record, report_receivers receivers);

private:
    void open_sender();

    const com_ptr<IBackAgent> agent_;
    const std::string peer_id_;
    com_ptr<ICommandSender> sender_; // from the first report on
};

} // namespace zu_stat
