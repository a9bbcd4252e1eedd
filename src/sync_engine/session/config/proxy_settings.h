#pragma once

#include "interfaces/frame/proxy_record.h"
#include "plugin_support/url/proxy_choice.h"

#include <mutex>

namespace halvesta {

using plugin_support::proxy_info;

class ini_file;

// The proxy of all the engine's connections. The user's choice is saved in the settings, in the statistics
// data for the next run, and with the open account. Thread-safe.
class proxy_settings {
public:
    // Starts without a proxy. `account_settings` is the account's "info.dat", open or not.
    explicit proxy_settings(ini_file& account_settings) : account_settings_(account_settings) {}

    // Returns the proxy in force, which is the system's if the user has chosen so.
    proxy_info load(std::int32_t* use_system = nullptr) const;

    // Puts the proxy in force, or the system's if `use_system` is not 0, saves that choice and passes it to
    // the back agent. A proxy that is needed and not valid changes nothing.
    void apply(const proxy_info& proxy, std::int32_t use_system);

    // Applies the choice that the statistics data keep; no proxy if they have none.
    void load_saved();
    // Applies the choice that the account keeps; no proxy if it has none.
    void restore_from_account();
    // The same for an account that was just opened, but one that has no choice adopts the current one: the
    // user may have set it in order to register.
    void on_account_opened();

private:
    void apply_text(std::string_view text);
    void notify_back_agent() const;

    ini_file& account_settings_;
    mutable std::mutex lock_;
    plugin_support::proxy_choice chosen_;
    proxy_info in_force_;
};

// Returns the proxy of a caller's record, reading no more than its fields hold.
proxy_info read_proxy_record(proxy_record record);
// Fills a record with at most 255 bytes of each text, so that they are terminated if it was zeroed.
void write_proxy_record(proxy_info proxy, proxy_record& record);

// Returns the engine's proxy from a list like platform::system_proxy's: the first for HTTP or SOCKS, or a
// lone address. An empty list is no proxy. Returns nothing if the list names none that can be used.
std::optional<proxy_info> parse_system_proxy(std::string_view list);

} // namespace halvesta
