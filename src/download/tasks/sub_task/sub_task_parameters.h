#pragma once

#include "download/hub_protocol/hub_factory.h"
#include "download/tasks/content_ids/content_id_view.h"
#include "download/tasks/records/connect_info.h"
#include "download/tasks/records/resource_setting.h"
#include "interfaces/cache/data_output.h"
#include "interfaces/dispatcher/dispatcher_bridge.h"
#include "interfaces/frame/speed_limit.h"
#include "plugin_support/url/url_record.h"

namespace ferrant {

// What the client of a P2SP sub-task has asked for. All its runs share it. Frame thread only.
struct sub_task_parameters {
    static constexpr std::int32_t flash_mode = 5; // a server's file may begin in the middle of the range

    // The range of the caller's file that is to be fetched. Servers have a file of exactly these bytes.
    std::uint64_t start = 0;
    std::uint64_t size = 0; // 0 until it is known

    // The origin's; empty for a sub-task that was made by content id.
    plugin_support::url_record url;
    plugin_support::url_record referrer;
    // What the client has named.
    std::optional<content_id> cid;
    std::optional<content_id> gcid;

    // Of the task whose file it is.
    task_event_channel channel;
    com_ptr<IDispatcherBridge> dispatcher;
    com_ptr<IDataOutput> output;

    // Only the first two concern servers.
    std::int32_t mode = 0;
    bool uses_issue_hub = false;
    std::int32_t peer_flag = 0;
    com_ptr<IUnknown> peer_context;

    bool is_active = true; // searches, and lets peers fetch
    bool has_peers_enabled = true;
    // Null until the first start, unless the client has set them.
    com_ptr<ISpeedLimit> upload_limit;
    com_ptr<ISpeedLimit> download_limit;

    plugin_support::mutex lock;
    resource_setting resources{lock};

    bool has_origin() const { return !url.is_empty(); }
    hub_endpoint endpoint() const { return uses_issue_hub ? hub_endpoint::issue : hub_endpoint::main; }
};

} // namespace ferrant
