#pragma once

#include "interfaces/tasks/p2sp.h"
#include "interfaces/tasks/p2sp_task.h"
#include "plugin_support/base/speed_calculator.h"
#include "plugin_support/framework_client/timeout_handler.h"
#include "plugin_support/url/proxy_info.h"
#include "plugin_support/url/url_record.h"
#include "sync_engine/base/files/file_path.h"

namespace halvesta {

// A content to download: where it is, and where it goes.
struct download_request {
    std::string base_url;     // of the file server; the query follows it directly
    std::string content_id;   // 20 bytes
    std::uint64_t size = 0;   // as the service has announced it
    std::u16string file_name; // only tells the server which file the content is for
    std::uint64_t user_id = 0;
    std::string session_id; // raw bytes
    file_path target;       // the finished file; an unfinished one lies beside it
    plugin_support::proxy_info proxy;
};

struct download_result {
    static constexpr std::int32_t disk_full = 10003;
    static constexpr std::int32_t cannot_write = 10004;
    static constexpr std::int32_t too_large_for_fat32 = 10010;
    static constexpr std::int32_t too_large_for_fat16 = 10011;

    bool is_complete = false;
    std::int32_t error = 0; // why it has failed: one of these, or another code of the download service
    file_path path;         // the file that was written; it has another name if the target's was taken

    // Returns true if the volume cannot take the file, however much room it has.
    bool is_refused_by_volume() const {
        return error == cannot_write || error == too_large_for_fat32 || error == too_large_for_fat16;
    }
};

// How far a download has come.
struct download_figures {
    std::uint64_t size = 0;
    std::uint64_t downloaded = 0; // also by earlier tasks
    std::uint64_t speed = 0;      // in bytes per second
};

class download_task;

class download_listener {
public:
    // The download has ended, completely or not. It may destroy the task.
    virtual void on_download_ended(download_task& task, const download_result& result) = 0;

protected:
    ~download_listener() = default;
};

// One download of one content, by the download service. It continues the unfinished file that an earlier task
// has left. Whether the bytes are the right ones is for the listener to verify.
//
// Destroying the task stops it and keeps the unfinished file. The service needs a moment to close that file:
// until then another task with the same target fails, and can simply be tried again. The service also stops
// the task when the host ends, which the listener does not hear of. Frame thread only.
class download_task final : private plugin_support::timeout_handler {
public:
    download_task(download_request request, download_listener& listener);
    ~download_task() override;

    // Starts the download; call it once. Returns false, and the listener is not called, if the download
    // service refuses.
    bool start();
    bool is_running() const { return is_running_; }

    // Returns false if the download does not run, or has made no progress since the last look at it. It takes
    // a look at most every 30 s, and returns true in between.
    bool check_alive();

    download_figures figures();
    const std::string& content_id() const { return request_.content_id; }
    const plugin_support::proxy_info& proxy() const { return request_.proxy; }
    // Returns the URL, so that the file server can be asked why the download fails. It holds the session id.
    plugin_support::url_record url() const;

private:
    class event_sink;

    com_ptr<IP2spTask2> create_service_task() const;
    void configure_service_task() const;
    task_info read_info() const;
    void on_timeout(std::uint32_t timer_id) override;
    void on_service_event(const IP2spTask* task, std::int32_t type);

    const download_request request_;
    const std::string url_;
    download_listener& listener_;

    com_ptr<IP2sp> service_; // this and the next two exist from the start on
    com_ptr<IP2spTask2> service_task_;
    com_ptr<event_sink> sink_;
    bool is_running_ = false;

    plugin_support::speed_calculator speed_;
    std::uint64_t last_downloaded_ = 0; // at the last sample of the speed
    std::uint64_t last_received_ = 0;   // at the last look that found progress
    std::uint32_t last_check_ = 0;      // the tick of the last look
};

} // namespace halvesta
