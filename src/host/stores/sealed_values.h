#pragma once

#include "host/stores/setting.h"

namespace pindrel {

// Values that are stored encrypted in another store, in sections of their own.
class sealed_values final : public value_store {
public:
    sealed_values(value_store& store, const setting& settings);

    // Returns the decrypted value, which is empty if it cannot be decrypted.
    std::optional<std::string> find_string(std::string_view section, std::string_view key) const override;
    void set_string(std::string_view section, std::string_view key, std::string_view value) override;

private:
    value_store& store_;
    const std::string key_;
};

} // namespace pindrel
