#pragma once

#include "sync_engine/state/stores/store_sqlite.h"

namespace halvesta {

// "pref.db": an account's values by key. A value is any bytes, also none.
class ConfigSqlite final : public StoreSqlite {
public:
    ConfigSqlite() : StoreSqlite("config", store_error_code::pref_create) {}

    // Stores the value. Returns false on failure, and for an empty key.
    bool set_value(std::string_view key, std::string_view value) {
        return succeeded(write_config_row(key, value), store_error_code::pref_set_value);
    }
    // Adds all values to the map. Returns false if not all could be read.
    bool read_all(string_map& values) {
        return succeeded(read_config_rows(values), store_error_code::pref_read_all);
    }
    bool clear_all() override {
        return succeeded(exec({"DELETE FROM config"}), store_error_code::pref_clear);
    }

private:
    int create_tables() override { return exec({create_config_table}); }
};

} // namespace halvesta
