#include "host/stores/sealed_values.h"

#include "plugin_support/crypto/seal.h"
#include "plugin_support/text/base64.h"

namespace pindrel {
namespace {

std::string sealed_section(std::string_view section) {
    return std::string(section) + "_encrypt";
}

} // namespace

sealed_values::sealed_values(value_store& store, const setting& settings)
    : store_(store), key_(settings.get_string("stat_data", "value_key", "9B4A27D1E5C8036F")) {}

std::optional<std::string> sealed_values::find_string(std::string_view section, std::string_view key) const {
    const auto sealed = store_.find_string(sealed_section(section), key);
    if (!sealed) return std::nullopt;
    return plugin_support::open_string(plugin_support::base64_decode(*sealed), key_);
}

void sealed_values::set_string(std::string_view section, std::string_view key, std::string_view value) {
    store_.set_string(sealed_section(section), key,
                      plugin_support::base64_encode(plugin_support::seal_string(value, key_)));
}

} // namespace pindrel
