#pragma once

#include "download/tasks/records/connect_info.h"
#include "plugin_support/com/plugin_object.h"

namespace ferrant::connect_info_factory {

// Returns a holder of a new log of the host, or an empty one if the host cannot create it.
inline connect_info create() {
    com_ptr<IConnectInfo> log;
    plugin_support::module_host->CreateObject(CLSID_ConnectInfo, IConnectInfo::iid, log.out_void());
    return connect_info(log.get());
}

} // namespace ferrant::connect_info_factory
