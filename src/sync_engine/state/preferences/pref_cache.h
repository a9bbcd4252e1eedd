#pragma once

#include "interfaces/sync/transfer_item.h"

#include <cstdint>
#include <map>
#include <mutex>
#include <string>
#include <string_view>

namespace halvesta {

// What the frame thread publishes for the program's threads: named values, such as the speed limits, and the
// transfer list. It is kept in memory only and belongs to no account. Thread-safe.
class pref_cache {
public:
    // Returns the number that the value begins with, 0 if there is none, or the fallback if the key is
    // missing.
    std::int32_t get_int(std::string_view key, std::int32_t fallback) const;
    void set_int(std::string_view key, std::int32_t value);

    std::string get_string(std::string_view key, std::string_view fallback) const;
    void set_string(std::string_view key, std::string value);

    transfer_list get_transfer_list() const;
    void set_transfer_list(transfer_list list);

private:
    mutable std::mutex value_lock_;
    std::map<std::string, std::string, std::less<>> values_;

    mutable std::mutex transfer_lock_;
    transfer_list transfers_;
};

} // namespace halvesta
