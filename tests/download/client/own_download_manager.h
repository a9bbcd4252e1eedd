#pragma once

#include "interfaces/host/download_lib_plugin.h"
#include "platform/com/com_object.h"

namespace ferrant {

// Returns a download manager that runs the code of this program, which must link ferrant_objects. The program
// can then replace parts of it, such as the hub.
inline com_ptr<IDownloadLibPlugin> own_download_manager() {
    com_ptr<IDownloadLibPlugin> made;
    platform::library_classes().front().create(IDownloadLibPlugin::iid, made.out_void());
    return made;
}

} // namespace ferrant
