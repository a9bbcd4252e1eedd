#pragma once

#include "interfaces/stat_dat.h"
#include "plugin_support/host_access/stored_values.h"

namespace plugin_support {

// Values that survive a restart.
class stat_data : public stored_values {
public:
    stat_data() = default;
    explicit stat_data(IStatDat* service) : stored_values(service) {}
};

// This library's own, between its Load and its Unload.
inline stat_data module_stat_data;

// The first service given stays until it is destroyed.
inline void create_stat_data(IStatDat* service) {
    if (!module_stat_data) module_stat_data = stat_data(service);
}
inline void destroy_stat_data() {
    module_stat_data = {};
}

} // namespace plugin_support
