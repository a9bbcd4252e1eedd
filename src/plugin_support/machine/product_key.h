// The product's key in the registry, where an installer may leave the version and the distribution channel.
#pragma once

#include <string>
#include <string_view>

namespace plugin_support {

// Returns a text value of the product key. It is empty if the key or the value is missing, or if the value is
// longer than 64 bytes.
std::string read_product_reg_value(std::string_view name);

// Returns the value "Channel", or the default channel if there is no product key at all.
std::string read_channel();

// Returns the installed version, or else that of the running program, or an empty string.
std::string product_version();

} // namespace plugin_support
