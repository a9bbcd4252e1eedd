#pragma once

#include "download/player/running_host.h"
#include "interfaces/tasks/p2sp.h"
#include "interfaces/tasks/p2sp_events.h"
#include "interfaces/tasks/p2sp_task.h"
#include "plugin_support/url/proxy_info.h"

#include <optional>

namespace ferrant {

// What a client asks the download service for.
struct download_order {
    std::string url;
    std::string folder; // with its last separator
    std::string name = "file";
    bool as_sync_engine = true; // one connection, no search, the name as given; else the task's defaults
    plugin_support::proxy_info proxy; // for every protocol
    bool searches = false;            // for further sources, also as the sync engine
};

// A client of the download service, in a host that runs the real plug-ins. It keeps count of the starts and
// ends of all tasks. Only one may exist at a time; any thread may call.
class download_client {
public:
    // With an `own_manager`, see own_download_manager.h, that one serves in place of the built library.
    // Throws a std::runtime_error if there is no service.
    explicit download_client(const std::vector<setting_value>& settings = {},
                             com_ptr<IDownloadLibPlugin> own_manager = nullptr);
    ~download_client();

    running_host& host() { return *host_; }
    IP2sp& service() const { return *service_; }
    // Ends the host, while this client still holds the service and listens to it.
    void end_host() { host_.reset(); }

    // Returns a task that is not started: over the files of an earlier one if they are there. Returns null if
    // the service refuses.
    com_ptr<IP2spTask6> open(const download_order& order);
    // Takes a task that was created in another way, so that its counts start at 0.
    com_ptr<IP2spTask6> adopt(IP2spTask* task);

    // Waits for the end of the task's first run, or of a later one, and returns its exit_type. The task need
    // not exist any more.
    std::int32_t wait_for_end(const IP2spTask* task, std::size_t run = 1);
    // Starts the task and waits for the end of its first run.
    std::int32_t run(const com_ptr<IP2spTask6>& task);

    std::size_t starts(const IP2spTask* task) const;
    std::vector<std::int32_t> ends(const IP2spTask* task) const;

    // Called on the frame thread, before the event is counted. Set them while no task runs.
    std::function<void(IP2spTask&)> on_started;
    std::function<void(IP2spTask&, std::int32_t type)> on_ended;

private:
    class listener;

    std::optional<running_host> host_;
    com_ptr<IP2sp> service_;
    com_ptr<listener> listener_;
};

// What a task says of itself. An id is in hexadecimal, and empty while it is unknown.
task_info info_of(IP2spTask& task);
std::int32_t result_code_of(IP2spTask& task);
std::string path_of(IP2spTask& task);
std::string cid_of(IP2spTask& task);
std::string gcid_of(IP2spTask& task);

} // namespace ferrant
