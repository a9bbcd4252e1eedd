#pragma once

#include "platform/threads/clock.h"
#include "sync_engine/session/handlers/upload_check_handler.h"
#include "sync_engine/transfer/upload/upload_queue.h"

#include <functional>

namespace halvesta {

// Asks the service, in batches, which chunks of the added files it lacks. A check that fails is repeated
// after a second.
class upload_checker final : private plugin_support::timeout_handler, private upload_check_listener {
public:
    // Receives, after each answer, the files whose content the service has already. The answer may also have
    // queued others.
    using callback = std::function<void(std::vector<uploaded_file> finished)>;

    // `request_proof` is called when a new connection is needed, which waits for permit_connection, and
    // `on_unreachable` when that cannot be made.
    upload_checker(upload_queue& queue, const proxy_settings& proxy, std::function<void()> request_proof,
                   std::function<void()> on_unreachable, callback on_checked);

    void start(server_address server); // in place of any other server
    void stop();
    void permit_connection(bool is_permitted) {
        if (handler_) handler_->permit_connection(is_permitted);
    }

    // Adding a file delays the next check by a few seconds, so that it has many files.
    void note_added() { last_added_ = platform::tick(); }

private:
    void on_timeout(std::uint32_t timer_id) override;
    bool has_full_batch() const;
    // Returns the next files to ask for, and removes those that are outdated.
    std::vector<upload_in_sec_item> take_batch();
    void send_check();

    void request_proof() override { request_proof_(); }
    void on_check_ok(const upload_in_sec_answer& response) override;
    void on_check_failed(command_failure failure) override;
    // Returns true if the service has the whole content.
    bool apply(const upload_in_sec_item& answer, upload_file& file);

    upload_queue& queue_;
    const proxy_settings& proxy_;
    const std::function<void()> request_proof_;
    const std::function<void()> on_unreachable_;
    const callback on_checked_;
    plugin_support::failure_log log_{"the upload check of a file"};
    std::unique_ptr<cmd_halvesta_upload_in_sec_handler> handler_; // null while stopped
    std::uint32_t last_added_ = 0;
    std::uint32_t seconds_waited_ = 0; // while files are added all the time
};

} // namespace halvesta
