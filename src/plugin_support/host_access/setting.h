#pragma once

#include "plugin_support/host_access/stored_values.h"

namespace plugin_support {

// The settings of this run.
class setting : public stored_values {
public:
    setting() = default;
    explicit setting(ISetting* service) : stored_values(service) {}

    std::string get_vorhelm_version() const { return get_string("env", "vorhelm_version", ""); }
    std::int32_t get_product_flag() const { return get_int("env", "product_flag", 0); }
    std::int32_t get_product_release_id() const { return get_int("env", "product_release_id", 0); }
    // Returns true if commands to servers travel inside HTTP requests.
    bool get_wrap_with_http() const { return get_int("system", "wrap_with_http", 1) != 0; }
    std::string get_partner_id() const { return get_string("env", "partner_id", ""); }
    std::string get_user_name() const { return get_string("env", "user_name", ""); }
    std::int32_t get_user_upload_speed_limit() const { return get_int("env", "user_upload_speed_limit", 0); }
    std::int32_t get_user_download_speed_limit() const {
        return get_int("env", "user_download_speed_limit", 0);
    }
};

// This library's instance, valid from Load to Unload. At other times every getter returns its fallback.
inline setting module_setting;
inline bool show_peer_id = false; // in human-readable texts

// Sets the library's instance, unless it is already set.
inline void create_setting(ISetting* service) {
    if (module_setting) return;
    module_setting = setting(service);
    show_peer_id = module_setting.get_bool("debug", "show_peer_id", false);
}
inline void destroy_setting() {
    module_setting = {};
}

} // namespace plugin_support
