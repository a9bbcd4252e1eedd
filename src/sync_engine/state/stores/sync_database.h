#pragma once

#include "plugin_support/framework_client/asyn_message_handler.h"
#include "sync_engine/base/files/file_path.h"
#include "sync_engine/base/time_value.h"
#include "sync_engine/state/stores/sent_changes.h"
#include "sync_engine/state/stores/store_owner.h"
#include "sync_engine/state/tree/file_node.h"

#include <memory>
#include <mutex>
#include <optional>
#include <span>

namespace halvesta {

// The times by which sync_root recognises the folder that was taken. 0 stands for none.
struct root_times {
    time_value folder = 0; // when it was created
    time_value cache = 0;  // when the cache folder in it was; of a mount point only

    friend bool operator==(const root_times&, const root_times&) = default;
};

// Receives the failures of the account's stores. All calls are posted: they come on the frame thread, after
// the operation has returned.
class database_listener {
public:
    // A store is damaged. It is set aside when it is closed, so the next open starts with an empty one.
    virtual void on_database_error() = 0;
    virtual void on_disk_full() = 0;
    // Adds 1 to the statistics counter of an operation that failed for another reason.
    virtual void count_stat_code(std::int32_t code) = 0;

protected:
    ~database_listener() = default;
};

// The stored state of one account: "pref.db" and "filecache.db" in the account's folder. Values are read
// once, at the open, and change in memory only when they have been written.
//
// It is created and destroyed on the frame thread, and used from any thread. While no account is open,
// getters return nothing and all other operations fail.
class SyncDatabase final : private plugin_support::asyn_message_handler, private store_owner {
public:
    SyncDatabase();
    ~SyncDatabase() override;

    // Sets who is notified, or nobody. Only the frame thread may call it.
    void set_listener(database_listener* listener);

    // Opens or creates the stores in an existing folder, and makes both accessible to their owner alone. An
    // account that is open stays so if this is its folder, and is closed first otherwise. Returns false, with
    // no account open, if a store is damaged, has another version, is used by another process or cannot be
    // created.
    bool open(const file_path& folder);
    void close();
    bool is_open() const;
    bool is_open_in(const file_path& folder) const; // ignores the case of A to Z

    // Each getter returns nullopt for a value that is missing or empty.
    std::optional<std::u16string> get_norvek_path() const; // the sync root
    std::optional<std::string> get_ua() const;             // the account's name
    std::optional<std::string> get_upsec() const;          // its password's digest

    // The service's root version up to which all news are recorded, or 0. The known version is the latest
    // that the service has given us. It is higher while the service is to repeat its news.
    std::int32_t get_root_version() const;
    std::int32_t get_known_version() const;

    // What was sent since the journal has its root version. Setting it stores it.
    sent_changes get_sent_changes() const;
    bool set_sent_changes(const sent_changes& changes);

    // Each setter returns false if the value is refused or cannot be stored.
    bool set_norvek_path(std::u16string_view path);        // not empty
    bool set_ua(std::string_view name);                    // not empty
    bool set_upsec(std::string_view digest);               // an empty one forgets the password
    bool set_space(std::int64_t used, std::int64_t total); // neither negative, and the total not 0

    // Returns the index by which journal rows name a URL, 0 to 254, and stores a new URL first. Returns -1 if
    // it is empty, the table is full or it cannot be stored.
    std::int32_t index_of_url(std::string_view url);
    std::string url_of_index(std::uint8_t index) const; // empty if it is unknown

    // nullopt while no folder is taken.
    std::optional<root_times> get_root_times() const;
    bool set_root_times(const std::optional<root_times>& times);
    // Returns what earlier versions have stored in place of these times, or 0: the folder's own one.
    time_value get_root_birth() const;

    // The id by which the service knows the account whose files the journal describes. 0 if none is stored.
    std::uint64_t get_user_id() const;
    bool set_user_id(std::uint64_t id);

    // The journal. FileCacheSqlite describes these operations.
    bool write_nodes(std::span<const file_node* const> nodes, store_error_code operation,
                     std::optional<std::int32_t> root_version = std::nullopt);
    bool read_journal(std::vector<file_node>& nodes, std::int64_t& last_id, std::int32_t count);
    bool is_journal_empty();
    bool clear_journal();

private:
    struct account;

    template <class Operation, class... Arguments>
    auto with_journal(Operation operation, Arguments&&... arguments);
    std::optional<std::string> get_pref(std::string_view key) const;
    bool set_pref(std::string_view key, std::string_view value);

    void on_store_damaged() override;
    void on_disk_full() override;
    void count_store_error(store_error_code code) override;
    void on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) override;
    void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}

    database_listener* listener_ = nullptr;
    mutable std::mutex lock_;
    std::unique_ptr<account> account_; // null while none is open
};

} // namespace halvesta
