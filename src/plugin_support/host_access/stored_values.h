#pragma once

#include "interfaces/com_ptr.h"
#include "interfaces/setting.h"

#include <string>
#include <string_view>

namespace plugin_support {

// Values that one of the host's stores keeps by section and key. What the store does not know, or everything
// without a store, reads as its fallback. Any thread may call.
class stored_values {
public:
    std::string get_string(std::string_view section, std::string_view key, std::string_view fallback) const;
    std::int64_t get_int64(std::string_view section, std::string_view key, std::int64_t fallback) const;
    std::int32_t get_int(std::string_view section, std::string_view key, std::int32_t fallback) const;
    bool get_bool(std::string_view section, std::string_view key, bool fallback) const;

    // False when the store refuses the value.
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
