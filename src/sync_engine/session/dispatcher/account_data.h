#pragma once

#include "sync_engine/state/preferences/ini_file.h"
#include "sync_engine/state/stores/sync_database.h"

namespace halvesta {

// Which account's folder is open, and which sync root its journal describes. A journal is only ever used with
// the root that it was written for, since under another one every file would count as deleted. Once syncing
// has started, neither account nor root can change. Frame thread only.
class account_data {
public:
    account_data(SyncDatabase& database, ini_file& settings) : database_(database), settings_(settings) {}

    // Returns true if an account has been opened before, and this is not its folder.
    bool is_other_account(const file_path& folder) const;
    // Returns true if the account that was opened last has this name, or none has been opened.
    bool admits(std::string_view user_name) const;
    // Opens the stores and settings in the folder, which is created if necessary, in place of another
    // account's. Returns false if that fails, and then no account is open.
    bool open(const file_path& folder);
    bool is_open() const { return database_.is_open(); }
    const file_path& folder() const { return folder_; } // of the account that was opened last

    // Forgets all that has been synced. Returns false if that cannot be stored.
    bool forget_journal() { return database_.clear_journal(); }
    // The same for the user, who may mean another folder from now on.
    bool reset() { return forget_journal() && database_.set_root_times(std::nullopt); }

    // Returns false, and keeps the old root, if this one is refused or cannot be stored.
    bool set_sync_root(const file_path& root);
    file_path sync_root() const; // empty if there is none
    std::int32_t root_version() const { return database_.get_root_version(); }
    std::int32_t known_version() const { return database_.get_known_version(); }

    // Fixes account and root for the rest of the run. Returns false if no root is stored.
    bool start();
    bool started() const { return !started_root_.empty(); }

private:
    file_path stored_root() const { return file_path(database_.get_norvek_path().value_or(u"")); }

    SyncDatabase& database_;
    ini_file& settings_;
    file_path folder_; // of the last open, also after it was closed
    file_path started_root_;
};

} // namespace halvesta
