/*
 * Accepts four protocols outright and four more only if the host offers a media module.
 */
#include "download/pipes/server_protocols.h"

#include "interfaces/tasks/media_module.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/url/url_record.h"

namespace ferrant {

using namespace plugin_support;

bool is_supported_server_protocol(int protocol) {
    switch (protocol) {
    case protocol_http:
    case protocol_ftp:
    case protocol_https:
    case protocol_ftps: return true;
    case protocol_mms:
    case protocol_mmst:
    case protocol_rtsp:
    // The host is asked on each call, so the answer can change while the program runs.
    case protocol_rtspt: return static_cast<bool>(query_service<IUnknown>(SID_MediaModule));
    default: return false;
    }
}

} // namespace ferrant
