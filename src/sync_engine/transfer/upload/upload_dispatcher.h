#pragma once

#include "interfaces/sync/transfer_item.h"
#include "sync_engine/session/handlers/update_handlers.h"
#include "sync_engine/state/tree/sync_state.h"
#include "sync_engine/transfer/upload/post_block_file_handler.h"
#include "sync_engine/transfer/upload/upload_checker.h"

namespace halvesta {

// Its methods may call the dispatcher, but not destroy it.
class upload_listener {
public:
    virtual void add_uploaded(std::vector<uploaded_file> files) = 0;
    // The account has no room for this file. It is called again as long as that is so.
    virtual void on_space_short(const uploaded_file& file) = 0;
    virtual void notify_quota_cleared() = 0;
    // The file is no longer the version that its node describes.
    virtual void on_file_changed(const path_key& key) = 0;
    // The service may no longer accept the session.
    virtual void on_session_in_doubt() = 0;
    // The file server cannot be reached, although the service was there just before.
    virtual void on_file_server_lost() = 0;

protected:
    ~upload_listener() = default;
};

// Brings the contents of changed files to the service, smallest first: asks which chunks it lacks, and posts
// those. Frame thread only.
//
// Several files are uploaded at once, one chunk of each at a time. A chunk that fails is sent again after a
// few seconds, and until then no other file is started: the cause may be the server. A file that keeps
// failing is held, and comes back when no other one is queued.
//
// Whoever listens at the server's address would get the files. So each new connection is made right after the
// service has proved that it is there, by its answer to a ping, which takes the account's key. One answer
// serves all requests that wait for it. The other way round, a stranger could take a connection, make room
// for the service, and keep what he has.
class upload_dispatcher final : private plugin_support::timeout_handler,
                                private post_block_listener,
                                private ping_listener {
public:
    upload_dispatcher(const http_context& context, sync_state& state, const sync_folder& folder,
                      upload_listener& listener);

    // Sets the session of all later requests and the URL of the file server. Nothing is sent before, or while
    // the URL is unusable.
    void set_session(std::uint64_t user_id, std::string session_id, std::string server_url);
    void set_free_space(std::uint64_t bytes);
    void pause();
    void resume();

    // Queues files, whose nodes are pending and hashed. One that is queued already is replaced if it has
    // changed.
    void check_upload_in_sec(const std::vector<path_key>& keys);
    // Drops a file: its change is committed, refused or obsolete.
    void remove_file(const path_key& key);
    void clear();

    // Adds up to `limit` files, those that are done first, then those under way.
    void append_transfers(transfer_list& list, std::size_t limit) const;

    std::size_t queue_size() const { return files_.size(); }
    // Returns the number of files that could not be read or sent, and are tried again later.
    std::size_t count_held() const { return files_.count(upload_state::held); }
    // Returns the number of files that wait for their commit.
    std::size_t count_done() const { return files_.count(upload_state::done); }
    std::uint64_t total_speed() const; // in bytes per second
    std::uint64_t total_bytes() const { return files_.total_size(); }
    bool quota_failed() const { return quota_failed_; }

private:
    struct session {
        std::uint64_t user_id = 0;
        std::string id;
        std::string server_url;
        server_address server; // without a host while the URL is unusable
        std::string path;      // of the requests
    };

    bool may_send() const { return !is_paused_ && !session_.server.host.empty(); }
    void stop_requests();
    void start_requests();
    void on_timeout(std::uint32_t timer_id) override;
    void on_checked(std::vector<uploaded_file> finished);

    void schedule();
    std::size_t max_uploads() const;
    void retry_failed();
    post_block_file_handler& idle_handler();
    void send_next_chunk(upload_file& file, const file_node& node, post_block_file_handler& handler);
    void remove(upload_file& file);
    bool has_handler_for_each_upload() const;

    void on_block_done(post_block_file_handler& handler, upload_file& file, block_result result) override;
    void on_block_stored(post_block_file_handler& handler, upload_file& file);
    void note_failure(const std::string& reason) override { log_.note_failure(reason); }
    void request_proof() override;
    void on_ping_ok(const ping_answer& response) override;
    void on_ping_failed(command_failure failure, const ping_answer* response) override;
    void end_proof(bool is_proved);
    void report_space_short(const upload_file& file);
    void clear_quota_notice();

    const http_context context_;
    sync_state& state_;
    const sync_folder& folder_;
    upload_listener& listener_;
    const std::size_t upload_cnt_;
    plugin_support::failure_log log_{"the upload of a chunk"};

    session session_;
    bool is_paused_ = false;
    std::uint64_t free_space_ = ~std::uint64_t{0}; // until it is known
    bool quota_failed_ = false; // whether the user has been told, and not yet that it is over

    upload_queue queue_{state_.tree()};
    const upload_table<upload_file>& files_ = queue_.files();
    upload_checker checker_;
    chunk_reader reader_{folder_};
    cmd_halvesta_ping_handler ping_handler_;
    std::vector<std::unique_ptr<post_block_file_handler>> handlers_; // made as they are needed
};

} // namespace halvesta
