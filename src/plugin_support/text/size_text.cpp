#include "plugin_support/text/size_text.h"

#include "plugin_support/text/decimal.h"

#include <cmath>

namespace plugin_support {

size_unit unit_of_size(std::uint64_t bytes) {
    if (bytes >= 1'048'576'000) return {"GB", 30};
    if (bytes >= 1'024'000) return {"MB", 20};
    if (bytes >= 1000) return {"KB", 10};
    return {"B", 0};
}

std::string size_text(std::uint64_t bytes, std::string_view separator) {
    const size_unit in = unit_of_size(bytes);
    const auto rounded = static_cast<float>(std::ldexp(static_cast<double>(bytes), -in.shift));
    return double_to_string(rounded, in.shift == 0 ? 0 : 2).append(separator).append(in.name);
}

} // namespace plugin_support
