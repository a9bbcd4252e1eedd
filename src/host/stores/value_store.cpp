#include "host/stores/value_store.h"

#include "plugin_support/text/decimal.h"

namespace pindrel {

std::optional<std::int32_t> value_store::find_int(std::string_view section, std::string_view key) const {
    const auto text = find_string(section, key);
    if (!text) return std::nullopt;
    return plugin_support::string_to_long(*text);
}

std::optional<std::int64_t> value_store::find_int64(std::string_view section, std::string_view key) const {
    const auto text = find_string(section, key);
    if (!text) return std::nullopt;
    return plugin_support::string_to_int64(*text);
}

std::optional<bool> value_store::find_bool(std::string_view section, std::string_view key) const {
    const auto number = find_int(section, key);
    if (!number) return std::nullopt;
    return *number != 0;
}

std::string value_store::get_string(std::string_view section, std::string_view key,
                                    std::string_view fallback) const {
    return find_string(section, key).value_or(std::string(fallback));
}

std::int32_t value_store::get_int(std::string_view section, std::string_view key,
                                  std::int32_t fallback) const {
    return find_int(section, key).value_or(fallback);
}

bool value_store::get_bool(std::string_view section, std::string_view key, bool fallback) const {
    return find_bool(section, key).value_or(fallback);
}

void value_store::set_int(std::string_view section, std::string_view key, std::int32_t value) {
    set_string(section, key, plugin_support::int32_to_string(value));
}

void value_store::set_int64(std::string_view section, std::string_view key, std::int64_t value) {
    set_string(section, key, plugin_support::int64_to_string(value));
}

} // namespace pindrel
