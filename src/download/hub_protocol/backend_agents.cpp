#include "download/hub_protocol/backend_agents.h"

#include "plugin_support/com/lock.h"

namespace ferrant {
namespace {

class dropping_report_handler final : public statistic_report_handler {
    void send_report(cmd_report_res_quality) override {}
};

plugin_support::mutex agents_lock;
std::shared_ptr<statistic_report_handler> report_handler;

} // namespace

std::shared_ptr<statistic_report_handler> get_statistic_report_handler() {
    const plugin_support::scoped_lock guard(agents_lock);
    if (!report_handler) report_handler = std::make_shared<dropping_report_handler>();
    return report_handler;
}

void set_statistic_report_handler(std::shared_ptr<statistic_report_handler> handler) {
    const plugin_support::scoped_lock guard(agents_lock);
    report_handler = std::move(handler);
}

void release_backend_agents() {
    set_statistic_report_handler(nullptr);
}

} // namespace ferrant
