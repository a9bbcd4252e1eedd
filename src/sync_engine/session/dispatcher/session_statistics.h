#pragma once

#include "plugin_support/host_access/zu_data.h"
#include "sync_engine/session/dispatcher/account_session.h"
#include "sync_engine/session/handlers/stat_counters.h"
#include "sync_engine/session/link/persist_pipe.h"

namespace halvesta {

// Turns the engine's counters into records for the statistics service, and clears them. Without that service
// the records are dropped. Frame thread only.
class session_statistics {
public:
    // Starts counting from zero.
    session_statistics(const account_session& session, persist_pipe& link);

    void report_login(const login_round& round);
    void report_periodically();
    // Passes on a record of the program's, and with `flush` all counters too.
    void report_statistics(const plugin_support::zu_data& record, bool flush);

private:
    enum class reason { first_login = 0, later_login = 1, timer = 2, program = 3 };

    std::optional<plugin_support::zu_data> take_counters(const char* name, stat_counter_map& counters,
                                                         reason why) const;
    void report_session_stat(reason why, const login_round* round = nullptr) const;
    void flush_statistics(reason why) const;
    void report_ping_stat(reason why) const;

    const account_session& session_;
    persist_pipe& link_;
    bool has_logged_in_ = false;
};

} // namespace halvesta
