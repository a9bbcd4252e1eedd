#include "plugin_support/host_access/stored_values.h"

#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"

namespace plugin_support {

std::string stored_values::get_string(std::string_view section, std::string_view key,
                                      std::string_view fallback) const {
    std::string value;
    CStringSetter setter(&value);
    const bool found = store_ && succeeded(store_->GetString(STRING_EX(section), STRING_EX(key), &setter));
    return found ? value : std::string(fallback);
}

std::int64_t stored_values::get_int64(std::string_view section, std::string_view key,
                                      std::int64_t fallback) const {
    std::int64_t value = 0;
    const bool found = store_ && succeeded(store_->GetInt64(STRING_EX(section), STRING_EX(key), &value));
    return found ? value : fallback;
}

std::int32_t stored_values::get_int(std::string_view section, std::string_view key,
                                    std::int32_t fallback) const {
    return static_cast<std::int32_t>(get_int64(section, key, fallback));
}

bool stored_values::get_bool(std::string_view section, std::string_view key, bool fallback) const {
    std::int32_t value = 0;
    const bool found = store_ && succeeded(store_->GetInt(STRING_EX(section), STRING_EX(key), &value));
    return found ? value == 1 : fallback;
}

bool stored_values::set_string(std::string_view section, std::string_view key, std::string_view value) const {
    return store_ && succeeded(store_->SetString(STRING_EX(section), STRING_EX(key), STRING_EX(value)));
}

bool stored_values::set_int64(std::string_view section, std::string_view key, std::int64_t value) const {
    return store_ && succeeded(store_->SetInt64(STRING_EX(section), STRING_EX(key), value));
}

} // namespace plugin_support
