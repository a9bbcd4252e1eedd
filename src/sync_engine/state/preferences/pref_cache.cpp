#include "sync_engine/state/preferences/pref_cache.h"

#include "plugin_support/text/decimal.h"

namespace halvesta {

std::int32_t pref_cache::get_int(std::string_view key, std::int32_t fallback) const {
    return plugin_support::string_to_long(get_string(key, std::to_string(fallback)));
}

void pref_cache::set_int(std::string_view key, std::int32_t value) {
    set_string(key, std::to_string(value));
}

std::string pref_cache::get_string(std::string_view key, std::string_view fallback) const {
    const std::lock_guard guard(value_lock_);
    const auto found = values_.find(key);
    return found != values_.end() ? found->second : std::string(fallback);
}

void pref_cache::set_string(std::string_view key, std::string value) {
    const std::lock_guard guard(value_lock_);
    values_.insert_or_assign(std::string(key), std::move(value));
}

transfer_list pref_cache::get_transfer_list() const {
    const std::lock_guard guard(transfer_lock_);
    return transfers_;
}

void pref_cache::set_transfer_list(transfer_list list) {
    const std::lock_guard guard(transfer_lock_);
    transfers_ = std::move(list);
}

} // namespace halvesta
