#pragma once

#include "framework/connect/connect_manager.h"
#include "framework/devices/accept_manager.h"
#include "framework/files/file_asyn_io_helper.h"
#include "framework/frame/asyn_io_manager.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"

namespace framework {

// The engine objects of one frame, through which its parts reach each other. They live as long as the frame;
// settings and statistics are connected to the host only while it is started.
struct singleton_instance {
    asyn_io_manager io_manager;
    file_asyn_io_helper file_helper;
    plugin_support::setting settings;
    plugin_support::stat_data statistics;
    const std::shared_ptr<connect_manager> connects = std::make_shared<connect_manager>(*this);
    const std::shared_ptr<accept_manager> accepts = std::make_shared<accept_manager>();
};

} // namespace framework
