#pragma once

#include "plugins/update/settings_file.h"

namespace quorel {

// Passes the counters of the settings file to the report library, if there is one, and clears them. They are
// kept while an update still waits for its installation, and once one has succeeded.
void report_counters(const settings_file& settings, const std::string& peer_id);

} // namespace quorel
