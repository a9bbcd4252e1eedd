#pragma once

#include "host/stores/value_store.h"
#include "plugin_support/com/lock.h"

#include <map>

namespace pindrel {

// The settings of this run: those of a file beside the host library, which is only read, and those set since.
// The host reads its own under plain names; plug-ins use plugin_settings.
class setting final : public value_store {
public:
    setting();
    explicit setting(std::string_view file);

    std::optional<std::string> find_string(std::string_view section, std::string_view key) const override;
    void set_string(std::string_view section, std::string_view key, std::string_view value) override;

private:
    void load(std::string_view file);

    mutable plugin_support::mutex lock_;
    std::map<std::string, std::string> values_; // by the section's name with the key's behind it
};

// The settings as plug-ins name them. Suffixes keep the host's own out of their reach.
class plugin_settings final : public value_store {
public:
    explicit plugin_settings(setting& all) : all_(all) {}

    std::optional<std::string> find_string(std::string_view section, std::string_view key) const override;
    void set_string(std::string_view section, std::string_view key, std::string_view value) override;

private:
    setting& all_;
};

} // namespace pindrel
