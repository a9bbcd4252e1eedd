#pragma once

#include "sync_engine/state/stores/store_sqlite.h"
#include "sync_engine/state/tree/file_node.h"

#include <optional>
#include <span>

namespace halvesta {

// The service's root version grows with every change of the account.
struct root_versions {
    std::int32_t recorded = 0; // the journal has all news up to this one
    std::int32_t known = 0;    // the latest that the service has given us
};

// "filecache.db": the journal, with a row for each known path, and a table of values that belong to it. A row
// holds all of a node but its states, which follow from the other columns.
//
// Earlier versions of the program took some paths for one, such as /い and /つ, and dropped the news of the
// second. A journal that they wrote last gets new path keys with the next change of its rows. Until then it
// counts as one that has recorded no news, and so the service repeats them.
class FileCacheSqlite final : public StoreSqlite {
public:
    FileCacheSqlite() : StoreSqlite("file_journal", store_error_code::cache_create) {}

    // Writes the rows of the nodes, and deletes those of empty ones; with a root version, stores that too.
    // All is one transaction. Returns true if it is stored; a failure is counted as that of the given
    // operation.
    bool write_nodes(std::span<const file_node* const> nodes, store_error_code operation,
                     std::optional<std::int32_t> root_version = std::nullopt);

    // Appends the nodes of up to `count` rows whose ids are above `last_id`, which becomes the id of the last
    // one. Returns false if not all could be read; the others stay appended.
    bool read_journal(std::vector<file_node>& nodes, std::int64_t& last_id, std::int32_t count);
    // Returns false also if the journal cannot be read.
    bool is_journal_empty();

    // Deletes all rows of the journal and sets both root versions to 0, in one transaction. An empty journal
    // at the old ones would never learn of the service's files. With its rows, 0 would hide that the service
    // was restored from an older copy, whose files would then replace the latest edits. What was sent belongs
    // to the files that the journal has described, and goes too.
    bool clear_journal();
    bool clear_all() override;

    // Adds all values to the map, the URLs too.
    bool read_config(string_map& values);
    // Stores a value; neither it nor its key may be empty.
    bool set_config(std::string_view key, std::string_view value);
    static root_versions versions_in(const string_map& values);
    static constexpr std::string_view sent_changes_key = "sent_changes"; // see sent_changes.h
    // Stores a URL under this prefix and its index. Fails if the index is taken or the URL is empty.
    static constexpr std::string_view url_key_prefix = "url_i";
    bool add_url(std::uint8_t index, std::string_view url);

private:
    int create_tables() override;
    int delete_journal_rows();
    int renew_keys();
    int write_versions(const root_versions& versions);
    int write_node(const file_node& node);
    int write_row(const file_node& node);

    bool are_keys_new_ = false; // false also if that is not known yet
};

} // namespace halvesta
