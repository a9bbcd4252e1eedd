#pragma once

#include "sync_engine/session/dispatcher/account_data.h"
#include "sync_engine/session/dispatcher/account_session.h"
#include "sync_engine/session/handlers/update_handlers.h"

namespace halvesta {

// Learns of the account's changes: a ping asks for the service's root version, and an update for the changes
// if that is newer than ours. Only one of the two is under way at a time. Frame thread only.
//
// No news is lost. The answer under way may have been made before a change, so a ping that is wanted
// meanwhile is owed, and goes out as soon as no command is under way. Nothing goes out before the first
// log-in, nor while the account's stores are closed, because our root version is then unknown.
//
// After a failure a ping tries again, so pings also tell whether the service can be reached. They become
// rarer while it is away: thousands of clients must not overrun a service that has just come back.
class update_cycle final : private ping_listener,
                           private update_listener,
                           private plugin_support::timeout_handler {
public:
    class listener {
    public:
        virtual void on_request_sent() = 0;
        virtual bool is_committing() const = 0;
        // Records the changes with their root version. Returns false if they must be asked for again.
        virtual bool apply_update(const update_answer& update) = 0;
        virtual void set_space(std::uint64_t total, std::uint64_t used) = 0;
        // The service was restored from an older copy: it no longer knows the root version that it has given
        // us. Has the folder merged with the account, and returns false if that must be tried again later.
        virtual bool on_service_went_back() = 0;

    protected:
        ~listener() = default;
    };

    update_cycle(const proxy_settings& proxy, const account_data& account, account_session& session,
                 status_reporter& status, listener& owner);

    // Sends a ping, or owes it. Does nothing while there is no sync root.
    void send_ping() { want_ping(ping_reason::other); }
    // The same after a log-in. If this ping causes the next log-in, that one wants no ping, and others wait
    // for a while: a service that refuses every session would otherwise make the two take turns for ever.
    void send_ping_after_login() { want_ping(ping_reason::login); }

    // The file server that the log-in has named cannot be reached. If the service still answers, it may have
    // moved: then a new log-in asks for the file server's address.
    void on_file_server_lost();

    // Lets pings lead to updates, which needs the first scan's picture of the folder.
    void allow_updates() { updates_allowed_ = true; }
    bool is_busy() const { return ping_handler_.is_busy() || update_handler_.is_busy(); }
    // Returns true from the ping that has shown news until these are recorded, however many updates fail.
    bool has_news() const { return answered_version_ > account_.root_version(); }
    // Returns true once two pings in a row have had no useful answer, and from `reconnect` on until one has.
    bool is_service_away() const { return is_service_away_; }

    // An update waits for a commit under way, which may be all the news there is: so a ping decides then.
    void on_commit_ended();

    // Drops the command under way, and what is owed.
    void reset();
    // Sends a ping in place of the command under way, which may never be answered.
    void reconnect();

private:
    enum class ping_reason { other, file_server_lost, login }; // the greater one counts
    struct sent_ping {
        std::string session_id;
        std::int32_t root_version = 0;
        ping_reason reason = ping_reason::other;
    };

    bool can_send() const;
    void want_ping(ping_reason reason);
    void send_owed_ping();
    void note_answer();
    bool on_ping_refused(std::uint16_t result);
    bool note_refusal();
    void repeat_with_new_session(const sent_ping& ping);
    bool has_gone_back(const sent_ping& ping, std::int32_t answered);
    void request_update();

    void on_ping_ok(const ping_answer& response) override;
    void on_ping_failed(command_failure failure, const ping_answer* response) override;
    void on_update_ok(const update_answer& response) override;
    void on_update_failed(command_failure failure, const update_answer* response) override;
    void on_timeout(std::uint32_t timer_id) override;

    const account_data& account_;
    account_session& session_;
    status_reporter& status_;
    listener& owner_;

    std::int32_t answered_version_ = 0; // the service's root version in the last ping's answer
    bool updates_allowed_ = false;
    // The merges since the service has confirmed a version that it had given. One that never does must not
    // cause a merge after the other.
    std::uint32_t unconfirmed_merges_ = 0;
    bool update_deferred_ = false; // until the commit under way has ended
    std::optional<ping_reason> owed_ping_;
    std::uint32_t failed_pings_ = 0; // in a row
    bool is_service_away_ = false;
    std::uint32_t last_renewal_; // the tick of the last log-in for a new file server
    std::uint32_t last_refusal_; // the tick at which a new session was last refused
    sent_ping last_ping_;

    cmd_halvesta_ping_handler ping_handler_;
    cmd_halvesta_update_handler update_handler_;
};

} // namespace halvesta
