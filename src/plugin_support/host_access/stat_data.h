#pragma once

#include "interfaces/host/stat_dat.h"
#include "plugin_support/host_access/stored_values.h"

namespace plugin_support {

// A wrapper of the persistent store, whose values survive a restart.
class stat_data : public stored_values {
public:
    stat_data() = default;
    explicit stat_data(IStatDat* service) : stored_values(service) {}
};

// This library's instance, valid from Load to Unload.
inline stat_data module_stat_data;

// Sets the library's instance, unless it is already set.
inline void create_stat_data(IStatDat* service) {
    if (!module_stat_data) module_stat_data = stat_data(service);
}
inline void destroy_stat_data() {
    module_stat_data = {};
}

} // namespace plugin_support
