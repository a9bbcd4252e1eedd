#pragma once

#include "sync_engine/session/dispatcher/account_session.h"
#include "sync_engine/session/dispatcher/user_notices.h"
#include "sync_engine/session/handlers/commit_handler.h"
#include "sync_engine/session/sync/pending_commits.h"
#include "sync_engine/session/texts/problem_notices.h"
#include "sync_engine/transfer/upload/upload_dispatcher.h"

#include <set>

namespace halvesta {

// Commits the local changes whose content the service has, one commit at a time, and records what it accepts.
// What it refuses is committed again later, behind all others. Frame thread only.
class commit_cycle final : private commit_listener, private plugin_support::timeout_handler {
public:
    class listener {
    public:
        // Returns false while no commit may be sent.
        virtual bool can_commit() const = 0;
        virtual void set_space(std::uint64_t total, std::uint64_t used) = 0;
        // Is called last. The service has news, or the session may be lost, if a ping is wanted.
        virtual void on_commit_ended(bool wants_ping) = 0;

    protected:
        ~listener() = default;
    };

    commit_cycle(const proxy_settings& proxy, sync_state& state, upload_dispatcher& uploads,
                 account_session& session, user_notices& notices, problem_notices& problems, listener& owner);

    // Begins to commit, or goes on after a pause.
    void start();
    void pause() { kill_timers(); }
    // Gives up the commit under way, whose connection is most likely dead, and commits its changes again.
    void reconnect();
    // Forgets all changes, and the commit under way.
    void clear();

    void add_pending_change(pending_change change) { waiting_.add(std::move(change)); }
    void cancel(const path_key& key) { waiting_.erase(key); }

    // Records changes of ours that the service has carried out although its answer was lost, if only because
    // the last run had ended. Others may have removed since what was sent. Call it before the update is taken
    // for what others have changed.
    void find_own_changes(const update_answer& update);

    // Tells the user that these files wait because the account is full.
    void notify_space_short();

    bool is_committing() const { return handler_.is_busy(); }
    std::size_t size() const { return waiting_.size() + in_flight_.size(); }
    bool space_full() const { return space_full_; }

private:
    struct sent_change {
        pending_change change;
        pending_details held; // by the service, if it accepts the change
    };
    // What the results of one commit call for.
    struct outcome {
        std::vector<accepted_change> accepted;
        std::vector<path_key> to_upload;
        bool wants_ping = false;
        bool is_space_short = false;
    };

    void send_commit();
    bool note_sent();
    void forget_sent();
    void take_back();
    bool must_wait(const file_node& node) const;
    pending_commits::verdict add_record(const pending_change& change, std::vector<commit_record>& records);
    void apply_result(const sent_change& sent, std::uint16_t result, outcome& all);
    void accept(const sent_change& sent, std::vector<accepted_change>& accepted);
    void refuse(const sent_change& sent, std::uint16_t result, outcome& all);
    void update_space_notice(bool is_short);

    void on_commit_ok(const commit_answer& response) override;
    void on_commit_failed(command_failure failure, const commit_answer* response,
                          const commit_request& commit) override;
    void on_timeout(std::uint32_t timer_id) override;

    sync_state& state_;
    upload_dispatcher& uploads_;
    account_session& session_;
    user_notices& notices_;
    problem_notices& problems_;
    listener& owner_;
    const std::string computer_name_;

    pending_commits waiting_;
    std::vector<sent_change> in_flight_;
    sent_changes sent_before_;               // with earlier commits than the one under way
    std::set<std::string> refused_removals_; // action ids of removals that did not match what the service has
    std::optional<std::uint64_t> last_failure_; // the tick after which commits wait for a while
    bool space_full_ = false;

    cmd_halvesta_commit_handler handler_;
};

} // namespace halvesta
