#pragma once

#include "sync_engine/state/stores/sync_database.h"
#include "sync_engine/transfer/download/download_queue.h"
#include "sync_engine/transfer/download/download_reports.h"
#include "sync_engine/transfer/download/spare_folder.h"

namespace halvesta {

// Runs the downloads of a queue's items, a few at a time. Frame thread only.
//
// The service names a file server for each file, and one for the session. If the first fails, the second is
// asked. The first may be an address that the service has left, and that is somebody else's by now; he would
// get the session's id. So it is not asked again before the session's server has said that it lacks the file.
class running_downloads final : private download_listener {
public:
    // Each item that is started ends with one call, unless it is removed or `stop` is called first. It keeps
    // the state `downloading` until the listener gives it another.
    class listener {
    public:
        virtual void on_download_ended(download_item& item, const download_result& result) = 0;
        // The download service refuses it, or no bytes arrive.
        virtual void on_download_given_up(download_item& item, const std::string& reason) = 0;
        // The item's download receives bytes.
        virtual void on_download_progress(const download_item& item) = 0;
        // The session's file server cannot be reached.
        virtual void on_file_server_lost() = 0;

    protected:
        ~listener() = default;
    };

    running_downloads(const http_context& http, const SyncDatabase& database, spare_folder& spares,
                      download_queue& queue, download_reports& reports, listener& owner)
        : http_(http), database_(database), spares_(spares), queue_(queue), reports_(reports), owner_(owner) {
    }

    // Sets the session of all later downloads, with its id in raw bytes and the URL of its file server. There
    // are none before.
    void set_session(std::uint64_t user_id, std::string session_id, std::string server_url);

    // Starts as many as may run at once.
    void start_next();
    // Gives up those that make no progress. One that uses an old proxy is stopped, and goes on later.
    void check();
    // Stops all, and queues them again.
    void stop();

    std::uint64_t total_speed() const; // in bytes per second

private:
    std::size_t max_count() const;
    bool start(download_item& item, const file_node& node);
    std::string choose_server(download_item& item, const file_node& node) const;
    void ask_reason(const download_item& item);
    void on_download_ended(download_task& task, const download_result& result) override;

    const http_context& http_;
    const SyncDatabase& database_;
    spare_folder& spares_;
    download_queue& queue_;
    const upload_table<download_item>& items_ = queue_.items();
    download_reports& reports_;
    listener& owner_;
    std::uint64_t user_id_ = 0;
    std::string session_id_;
    std::string server_url_;
};

} // namespace halvesta
