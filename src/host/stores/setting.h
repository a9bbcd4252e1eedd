#pragma once

#include "host/stores/value_store.h"
#include "plugin_support/com/lock.h"

#include <map>

namespace pindrel {

// The settings of this run: those from a read-only file beside the host library, and those set since. The
// host reads its own under plain names; plug-ins use plugin_settings.
class setting final : public value_store {
public:
    setting();
    explicit setting(std::string_view file);

    std::optional<std::string> find_string(std::string_view section, std::string_view key) const override;
    void set_string(std::string_view section, std::string_view key, std::string_view value) override;

private:
    void load(std::string_view file);

    mutable plugin_support::mutex lock_;
    std::map<std::string, std::string> values_; // keyed by the section name followed by the key
};

// The plug-ins' view of the settings. It adds suffixes to names, so they cannot reach the host's own.
class plugin_settings final : public value_store {
public:
    explicit plugin_settings(setting& all) : all_(all) {}

    std::optional<std::string> find_string(std::string_view section, std::string_view key) const override;
    void set_string(std::string_view section, std::string_view key, std::string_view value) override;

private:
    setting& all_;
};

} // namespace pindrel
