/*
 * Keeps one account's preferences and sync state in memory over two SQLite stores. open builds a
 * complete account and only then puts it in account_, so the other methods find either a whole
 * account or none. Getters answer from memory; setters write to the store first and change memory
 * after that has succeeded. One mutex guards the account and is held throughout a store operation.
 * Failures inside the stores come back through the store_owner methods, which may run under that
 * mutex and so just post a message; on_message later passes it to the listener on the frame
 * thread.
 */
#include "sync_engine/state/stores/sync_database.h"

#include "plugin_support/framework_client/frame_thread.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/base/text.h"
#include "sync_engine/state/account_files.h"
#include "sync_engine/state/stores/config.h"
#include "sync_engine/state/stores/filecache.h"
#include "sync_engine/state/stores/url_table.h"

namespace halvesta {
namespace {

enum message : std::uint32_t {
    store_damaged = 100,
    store_failed = 101, // the argument is a statistics code
    disk_full = 102,
};

constexpr std::int32_t store_stat_code_base = 31001;

constexpr const char* sync_root_key = "norvek_path";
constexpr const char* name_key = "ua";
constexpr const char* digest_key = "upsec";
constexpr const char* used_space_key = "used_space";
constexpr const char* total_space_key = "max_space";
constexpr const char* root_times_key = "root_times"; // two numbers, or else no folder is taken
constexpr const char* root_birth_key = "root_birth";
constexpr const char* user_id_key = "user_id";

// Takes two decimal numbers with a space between: "100 200" gives folder 100 and cache 200. A text
// without a space, such as the word none or the empty text of a missing key, gives nullopt.
std::optional<root_times> parse_root_times(std::string_view text) {
    const std::size_t end = text.find(' ');
    root_times times;
    const bool is_valid = end != text.npos && string_to_int64(text.substr(0, end), times.folder) &&
                          string_to_int64(text.substr(end + 1), times.cache);
    return is_valid ? std::optional(times) : std::nullopt;
}

} // namespace

// An open account: its stores, and the values that they hold.
struct SyncDatabase::account {
    file_path folder;
    ConfigSqlite pref_store;
    FileCacheSqlite cache_store;

    string_map prefs;
    root_versions versions;
    sent_changes sent; // with this version
    std::optional<root_times> taken_root;
    time_value root_birth = 0;
    std::int64_t user_id = 0; // the unsigned id in the same bits
    url_table urls;

    bool load_pref_values(store_owner* owner) {
        pref_store.set_path(folder.append(u"pref.db"), owner);
        return pref_store.open() && pref_store.read_all(prefs);
    }

    bool load_cache_values(store_owner* owner) {
        cache_store.set_path(folder.append(u"filecache.db"), owner);
        string_map values;
        if (!cache_store.open() || !cache_store.read_config(values)) return false;
        versions = FileCacheSqlite::versions_in(values);
        // Needs the versions from the line above: changes that were sent with another known
        // version are dropped here.
        sent = sent_changes_from_text(values[std::string(FileCacheSqlite::sent_changes_key)], versions.known);
        taken_root = parse_root_times(values[root_times_key]);
        // A key that is missing or holds no number counts as 0, and does not make the load fail.
        if (!string_to_int64(values[root_birth_key], root_birth)) root_birth = 0;
        if (!string_to_int64(values[user_id_key], user_id)) user_id = 0;
        urls.load(values);
        return true;
    }

    void set_root_version(std::int32_t version) {
        // With 5 recorded and 7 known, writing version 7 keeps the sent changes and raises the
        // recorded version to 7; writing 8 drops them. This leaves their stored text alone, since
        // its old version makes the next load ignore it.
        if (version != versions.known) sent.clear();
        versions = {version, version};
    }

    bool is_in(const file_path& other) const {
        return paths_equal_ignore_case(folder.rebuild().text(), other.rebuild().text());
    }
};

SyncDatabase::SyncDatabase() = default;

SyncDatabase::~SyncDatabase() {
    debug_assert(plugin_support::in_frame_thread());
    // Qualified because a plain close() would close the account instead. An account that is still
    // open is closed after this, when the members are destroyed.
    asyn_message_handler::close();
}

void SyncDatabase::set_listener(database_listener* listener) {
    debug_assert(plugin_support::in_frame_thread());
    // Needs no lock: on_message, which reads it, also runs on the frame thread.
    listener_ = listener;
}

bool SyncDatabase::open(const file_path& folder) {
    const std::lock_guard guard(lock_);
    if (account_ && account_->is_in(folder)) return true;
    // The old account goes before the new one is tried, so a failure below leaves none open.
    account_.reset();
    make_private(folder.utf8());
    auto opened = std::make_unique<account>();
    opened->folder = folder;
    // On failure opened is destroyed here, which also closes a store that did open.
    if (!opened->load_pref_values(this) || !opened->load_cache_values(this)) return false;
    account_ = std::move(opened);
    return true;
}

void SyncDatabase::close() {
    const std::lock_guard guard(lock_);
    account_.reset();
}

bool SyncDatabase::is_open() const {
    const std::lock_guard guard(lock_);
    return account_ != nullptr;
}

bool SyncDatabase::is_open_in(const file_path& folder) const {
    const std::lock_guard guard(lock_);
    return account_ && account_->is_in(folder);
}

std::optional<std::string> SyncDatabase::get_pref(std::string_view key) const {
    const std::lock_guard guard(lock_);
    if (!account_) return std::nullopt;
    const auto found = account_->prefs.find(key);
    // An empty value counts as missing, which is how set_upsec can forget a digest.
    if (found == account_->prefs.end() || found->second.empty()) return std::nullopt;
    return found->second;
}

// Takes the lock itself. The mutex is not recursive, so no caller may hold it.
bool SyncDatabase::set_pref(std::string_view key, std::string_view value) {
    const std::lock_guard guard(lock_);
    if (!account_ || !account_->pref_store.set_value(key, value)) return false;
    account_->prefs[std::string(key)] = value;
    return true;
}

std::optional<std::u16string> SyncDatabase::get_norvek_path() const {
    const auto path = get_pref(sync_root_key);
    return path ? std::optional(utf8_to_wide(*path)) : std::nullopt;
}

bool SyncDatabase::set_norvek_path(std::u16string_view path) {
    return !path.empty() && set_pref(sync_root_key, wide_to_utf8(path));
}

std::optional<std::string> SyncDatabase::get_ua() const {
    return get_pref(name_key);
}

bool SyncDatabase::set_ua(std::string_view name) {
    return !name.empty() && set_pref(name_key, name);
}

std::optional<std::string> SyncDatabase::get_upsec() const {
    return get_pref(digest_key);
}

bool SyncDatabase::set_upsec(std::string_view digest) {
    return set_pref(digest_key, digest);
}

bool SyncDatabase::set_space(std::int64_t used, std::int64_t total) {
    return used >= 0 && total > 0 && set_pref(used_space_key, std::to_string(used)) &&
           set_pref(total_space_key, std::to_string(total));
}

std::int32_t SyncDatabase::get_root_version() const {
    const std::lock_guard guard(lock_);
    return account_ ? account_->versions.recorded : 0;
}

std::int32_t SyncDatabase::get_known_version() const {
    const std::lock_guard guard(lock_);
    return account_ ? account_->versions.known : 0;
}

sent_changes SyncDatabase::get_sent_changes() const {
    const std::lock_guard guard(lock_);
    return account_ ? account_->sent : sent_changes();
}

bool SyncDatabase::set_sent_changes(const sent_changes& changes) {
    const std::lock_guard guard(lock_);
    if (!account_) return false;
    if (changes == account_->sent) return true;
    // The text carries the known version, against which the next load checks it. With version 7
    // and no changes it is just "7".
    const std::string text = sent_changes_to_text(changes, account_->versions.known);
    if (!account_->cache_store.set_config(FileCacheSqlite::sent_changes_key, text)) return false;
    account_->sent = changes;
    return true;
}

std::optional<root_times> SyncDatabase::get_root_times() const {
    const std::lock_guard guard(lock_);
    return account_ ? account_->taken_root : std::nullopt;
}

bool SyncDatabase::set_root_times(const std::optional<root_times>& times) {
    // The word none has no space in it, so parse_root_times reads it back as nullopt.
    const std::string text =
        times ? std::to_string(times->folder) + ' ' + std::to_string(times->cache) : "none";
    const std::lock_guard guard(lock_);
    if (!account_ || !account_->cache_store.set_config(root_times_key, text)) return false;
    account_->taken_root = times;
    return true;
}

time_value SyncDatabase::get_root_birth() const {
    const std::lock_guard guard(lock_);
    return account_ ? account_->root_birth : 0;
}

std::uint64_t SyncDatabase::get_user_id() const {
    const std::lock_guard guard(lock_);
    return account_ ? static_cast<std::uint64_t>(account_->user_id) : 0;
}

bool SyncDatabase::set_user_id(std::uint64_t id) {
    const std::lock_guard guard(lock_);
    // The id is stored as a signed number: the largest one, 2^64 - 1, becomes -1, and get_user_id
    // casts it back to the same bits.
    const auto value = static_cast<std::int64_t>(id);
    if (!account_ || !account_->cache_store.set_config(user_id_key, std::to_string(value))) return false;
    account_->user_id = value;
    return true;
}

std::int32_t SyncDatabase::index_of_url(std::string_view url) {
    const std::lock_guard guard(lock_);
    return account_ ? account_->urls.index_of(url, account_->cache_store) : url_table::no_index;
}

std::string SyncDatabase::url_of_index(std::uint8_t index) const {
    const std::lock_guard guard(lock_);
    return account_ ? account_->urls.url_of(index) : std::string();
}

// Returns the result of a FileCacheSqlite operation, or false or nullopt while no account is open.
template <class Operation, class... Arguments>
auto SyncDatabase::with_journal(Operation operation, Arguments&&... arguments) {
    using result = std::invoke_result_t<Operation, FileCacheSqlite&, Arguments...>;
    const std::lock_guard guard(lock_);
    // The arguments go on as lvalues, so nodes and last_id of read_journal reach the operation as
    // the caller's own variables. For an operation that returns bool, result() is false.
    return account_ ? (account_->cache_store.*operation)(arguments...) : result();
}

bool SyncDatabase::write_nodes(std::span<const file_node* const> nodes, store_error_code operation,
                               std::optional<std::int32_t> root_version) {
    if (!with_journal(&FileCacheSqlite::write_nodes, nodes, operation, root_version)) return false;
    // with_journal has released the lock, so another thread may have closed the account since, and
    // account_ is tested again. The versions in memory follow only after the write has succeeded.
    const std::lock_guard guard(lock_);
    if (account_ && root_version) account_->set_root_version(*root_version);
    return true;
}

bool SyncDatabase::read_journal(std::vector<file_node>& nodes, std::int64_t& last_id, std::int32_t count) {
    return with_journal(&FileCacheSqlite::read_journal, nodes, last_id, count);
}

bool SyncDatabase::is_journal_empty() {
    return with_journal(&FileCacheSqlite::is_journal_empty);
}

bool SyncDatabase::clear_journal() {
    const std::lock_guard guard(lock_);
    if (!account_ || !account_->cache_store.clear_journal()) return false;
    // The values in memory start over only once the store has cleared the journal. The taken root,
    // the user id and the URLs are left alone here.
    account_->versions = {};
    account_->sent.clear();
    return true;
}

// Posted, because the frame thread may be waiting for this thread or for the lock. A message is refused only
// when the frame has ended, and the store has logged the failure.
void SyncDatabase::on_store_damaged() {
    post_message(store_damaged, 0, 0);
}

void SyncDatabase::on_disk_full() {
    post_message(disk_full, 0, 0);
}

void SyncDatabase::count_store_error(store_error_code code) {
    // A failure of put_server_entries, 18, is posted as 31001 + 18 = 31019. An uncounted one posts
    // nothing from here.
    if (code != store_error_code::uncounted)
        post_message(store_failed, 0, store_stat_code_base + static_cast<std::int32_t>(code));
}

void SyncDatabase::on_message(std::uint32_t type, std::intptr_t, std::intptr_t argument) {
    // The listener is looked up on delivery, so one that is set after the failure still gets the
    // message, and with none set it is dropped.
    if (!listener_) return;
    switch (type) {
    case store_damaged: return listener_->on_database_error();
    case store_failed: return listener_->count_stat_code(static_cast<std::int32_t>(argument));
    case disk_full: return listener_->on_disk_full();
    }
}

} // namespace halvesta
