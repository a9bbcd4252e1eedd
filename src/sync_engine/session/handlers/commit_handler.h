#pragma once

#include "sync_engine/session/commands/change_commands.h"
#include "sync_engine/session/handlers/command_handler.h"

#include <deque>

namespace halvesta {

// The commit concerned has left the queue when these are called.
class commit_listener {
public:
    virtual void on_commit_ok(const commit_answer& response) = 0;
    virtual void on_commit_failed(command_failure failure, const commit_answer* response,
                                  const commit_request& commit) = 0;

protected:
    ~commit_listener() = default;
};

// Sends commits one after another over one connection, which it closes when it has been idle for a while. A
// failure does not stop the queue. command_handler.h says how handlers call back.
class cmd_halvesta_commit_handler final : public response_handler<cmd_halvesta_commit_resp> {
public:
    cmd_halvesta_commit_handler(const proxy_settings& proxy, commit_listener& listener);

    void send(commit_request commit);
    // Returns true if the commit that is under way has a record with this action id.
    bool is_pending(std::string_view action_id) const;
    // Ends the commit under way as if its time were up, and the connection.
    void give_up();
    // Also drops the queued commits.
    void reset() override;

private:
    static constexpr std::uint32_t timer_idle = first_free_timer;

    void on_ok(const cmd_halvesta_commit_resp& response) override;
    void on_failed(command_failure failure, const cmd_halvesta_commit_resp* response) override;
    void on_timeout(std::uint32_t timer_id) override;
    template <class Report>
    void finish_front(Report report);
    void send_next();

    commit_listener& listener_;
    std::deque<cmd_halvesta_commit> queue_; // while busy, the front is under way
    const std::shared_ptr<bool> lifetime_ =
        std::make_shared<bool>(); // shows whether a callback destroyed this
};

} // namespace halvesta
