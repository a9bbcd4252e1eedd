#include "plugin_support/com/guid_text.h"

#include <cstdio>

namespace plugin_support {

std::string guid_to_string(const guid& id) {
    char text[39];
    const auto& d = id.data4;
    std::snprintf(text, sizeof text, "{%08X-%04X-%04X-%02X%02X-%02X%02X%02X%02X%02X%02X}", id.data1, id.data2,
                  id.data3, d[0], d[1], d[2], d[3], d[4], d[5], d[6], d[7]);
    return text;
}

guid string_to_guid(std::string_view text) {
    guid id;
    return parse_guid(text, id) ? id : guid{};
}

} // namespace plugin_support
