#include "plugins/stat/report_receivers.h"

#include "plugin_support/host_access/zu_data.h"

namespace zu_stat {

void report_receivers::deliver(std::int32_t result, std::string_view reply) const {
    if (sources.empty()) return;
    plugin_support::zu_data record;
    record.decode(reply);
    for (const added_source& source : sources)
        if (const com_ptr<IStatObject> object = *source)
            object->OnReportResult(report_id, result, record.get());
}

} // namespace zu_stat
