#include "plugins/stat/report_handler.h"

#include "plugin_support/host_access/setting.h"
#include "plugin_support/transport/no_server.h"

namespace zu_stat {

using plugin_support::module_setting;

report_handler::~report_handler() {
    if (sender_) sender_->Close();
}

void report_handler::send_report(const stat_record& record, report_receivers receivers) {
    const auto command = com_ptr<cmd_report_statistic>::attach(
        new cmd_report_statistic(peer_id_, record, std::move(receivers)));
    if (!sender_) open_sender();
    if (!sender_ || failed(sender_->Send(static_cast<ICommand*>(command.get()), /*at_front=*/false)))
        command->OnResponse(-1, nullptr, nullptr);
}

void report_handler::open_sender() {
    if (!agent_) return;
    const std::string host =
        module_setting.get_string("server", "stat_server", plugin_support::no_stat_server);
    const auto port = static_cast<std::uint16_t>(module_setting.get_int("server", "stat_port", 80));
    agent_->CreateCommandSender(IBackAgent::whole_packets, static_cast<std::uint32_t>(host.size()),
                                host.data(), port, sender_.out());
    if (sender_) sender_->Open();
}

} // namespace zu_stat
