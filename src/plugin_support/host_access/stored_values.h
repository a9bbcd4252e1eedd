#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/host/setting.h"

#include <string>
#include <string_view>

namespace plugin_support {

// Typed access to one of the host's stores, by section and key. A getter returns its fallback if the value is
// missing or there is no store. Thread-safe.
class stored_values {
public:
    std::string get_string(std::string_view section, std::string_view key, std::string_view fallback) const;
    std::int64_t get_int64(std::string_view section, std::string_view key, std::int64_t fallback) const;
    std::int32_t get_int(std::string_view section, std::string_view key, std::int32_t fallback) const;
    bool get_bool(std::string_view section, std::string_view key, bool fallback) const;

    // Each stores a value. Returns false if the store rejects it.
    bool set_string(std::string_view section, std::string_view key, std::string_view value) const;
    bool set_int64(std::string_view section, std::string_view key, std::int64_t value) const;

    explicit operator bool() const { return static_cast<bool>(store_); }

protected:
    stored_values() = default;
    explicit stored_values(ISettingRoot* store) : store_(store) {}

private:
    com_ptr<ISettingRoot> store_;
};

} // namespace plugin_support
