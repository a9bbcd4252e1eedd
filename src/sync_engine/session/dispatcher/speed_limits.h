#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/speed_limit.h"
#include "sync_engine/state/preferences/ini_file.h"
#include "sync_engine/state/preferences/pref_cache.h"

namespace halvesta {

// The user's limits for uploads and downloads, in KB/s; -1 is none. A limit in force is published in the
// preference cache and, in bytes per second, in the settings. The user's choice is also kept for the next
// run, and with the account. Frame thread only.
class speed_limits {
public:
    static constexpr const char* upload_key = "user_upload_speed_limit";
    static constexpr const char* download_key = "user_download_speed_limit";

    // Applies the stored speed mode.
    speed_limits(pref_cache& preferences, ini_file& account_settings);

    void set_upload_speed_limit(std::int32_t limit, bool persist);
    void set_download_speed_limit(std::int32_t limit, bool persist);
    // Applies the limits that the account keeps; none if it has none.
    void restore_from_account();
    // The same for an account that was just opened, but one that has no limits adopts the user's.
    void on_account_opened();

    // Returns the budget that all uploads share. Downloads share the host's.
    ISpeedLimit* upload_limiter() const { return upload_limiter_.get(); }

private:
    void apply_speed_mode();
    std::optional<std::int32_t> account_limit(const char* key) const;
    void publish(const char* key, std::int32_t limit, std::uint32_t bytes, bool persist);

    pref_cache& preferences_;
    ini_file& account_settings_;
    com_ptr<ISpeedLimit> upload_limiter_;
};

} // namespace halvesta
