// How a store reports its failures.
#pragma once

#include <cstdint>

namespace halvesta {

// The operation that failed. The numbers reach the statistics server, and so never change.
enum class store_error_code : std::uint8_t {
    uncounted = 0,

    pref_create = 3,
    pref_clear = 4,
    pref_set_value = 5,
    pref_read_all = 6,

    cache_create = 7,
    cache_clear = 8,
    put_local_entries = 10,
    set_local_hash = 11,
    set_local_hashes = 12,
    clear_pending_batch = 14,
    mark_local_removed_batch = 16,
    put_server_entries = 18,
    add_url = 27,
    delete_entries = 30,
    read_journal = 31,
    read_config = 32,
    set_config = 33,
};

// Receives one call for each operation that fails in SQLite, on the thread that uses the store.
class store_owner {
public:
    virtual void on_store_damaged() = 0;
    virtual void on_disk_full() = 0;                           // besides its count
    virtual void count_store_error(store_error_code code) = 0; // any other failure

protected:
    ~store_owner() = default;
};

} // namespace halvesta
