#include "sync_engine/session/dispatcher/speed_limits.h"

#include "interfaces/sync/halvesta.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"
#include "plugin_support/text/decimal.h"

#include <algorithm>

namespace halvesta {
namespace {

using plugin_support::module_stat_data;

constexpr const char* section = "env";
constexpr const char* mode_key = "speed_mode_key";
constexpr std::int32_t no_limit = IHalvesta::no_speed_limit;

// The other two modes override the user's limits without replacing them.
enum speed_mode : std::int32_t { user_limits = 0, limits_of_one = 1, limits_of_zero = 2 };

constexpr std::uint32_t min_upload_limit = 10;
constexpr std::uint32_t min_download_limit = 20;
constexpr std::uint32_t max_limit = UINT32_MAX / 1024;

// A negative limit counts as the highest.
std::uint32_t bytes_per_second(std::int32_t limit, std::uint32_t min_limit) {
    return std::clamp(static_cast<std::uint32_t>(limit), min_limit, max_limit) * 1024;
}

// Returns the limit that the user has chosen last, whatever the mode.
std::int32_t user_limit(const char* key) {
    return module_stat_data.get_int(section, key, no_limit);
}

} // namespace

speed_limits::speed_limits(pref_cache& preferences, ini_file& account_settings)
    : preferences_(preferences), account_settings_(account_settings) {
    if (failed(plugin_support::module_frame->CreateSpeedLimit(upload_limiter_.out()))) throw std::bad_alloc();
    apply_speed_mode();
}

void speed_limits::apply_speed_mode() {
    const std::int32_t mode = module_stat_data.get_int(section, mode_key, user_limits);
    if (mode == user_limits) {
        set_upload_speed_limit(user_limit(upload_key), true);
        set_download_speed_limit(user_limit(download_key), true);
    } else if (mode == limits_of_one || mode == limits_of_zero) {
        const std::int32_t limit = mode == limits_of_one ? 1 : 0;
        set_upload_speed_limit(limit, false);
        set_download_speed_limit(limit, false);
    }
    module_stat_data.set_int64(section, mode_key, mode);
}

void speed_limits::set_upload_speed_limit(std::int32_t limit, bool persist) {
    const std::uint32_t bytes = bytes_per_second(limit, min_upload_limit);
    upload_limiter_->SetLimit(bytes);
    publish(upload_key, limit, bytes, persist);
}

void speed_limits::set_download_speed_limit(std::int32_t limit, bool persist) {
    const std::uint32_t bytes = bytes_per_second(limit, min_download_limit);
    if (const auto limiter = plugin_support::query_service<ISpeedLimit>(SID_DownloadSpeedLimit))
        limiter->SetLimit(bytes);
    publish(download_key, limit, bytes, persist);
}

std::optional<std::int32_t> speed_limits::account_limit(const char* key) const {
    const auto text = account_settings_.find(key);
    if (!text) return std::nullopt;
    return static_cast<std::int32_t>(plugin_support::string_to_int64(*text));
}

void speed_limits::restore_from_account() {
    set_upload_speed_limit(account_limit(upload_key).value_or(no_limit), true);
    set_download_speed_limit(account_limit(download_key).value_or(no_limit), true);
}

void speed_limits::on_account_opened() {
    set_upload_speed_limit(account_limit(upload_key).value_or(user_limit(upload_key)), true);
    set_download_speed_limit(account_limit(download_key).value_or(user_limit(download_key)), true);
}

void speed_limits::publish(const char* key, std::int32_t limit, std::uint32_t bytes, bool persist) {
    plugin_support::module_setting.set_int64(section, key, limit < 0 ? no_limit : std::int64_t{bytes});
    preferences_.set_int(key, limit);
    if (!persist) return;
    module_stat_data.set_int64(section, key, limit);
    account_settings_.write_string(key, std::to_string(static_cast<std::uint32_t>(limit)));
}

} // namespace halvesta
