#include "sync_engine/state/paths/path_key.h"

#include "plugin_support/crypto/digest.h"
#include "sync_engine/base/text.h"

#include <string>

namespace halvesta {

path_key path_key::from_bytes(std::string_view bytes) {
    path_key key;
    if (bytes.size() == size) std::memcpy(key.bytes_.data(), bytes.data(), size);
    return key;
}

// Stored keys depend on this rule: each byte of the UTF-16 text is lowered by itself, also the upper half of
// a unit.
path_key make_path_key(std::u16string_view server_path) {
    path_key key;
    if (server_path.empty()) return key;
    std::string bytes(reinterpret_cast<const char*>(server_path.data()), 2 * server_path.size());
    for (char& byte : bytes) byte = ascii_to_lower(byte);
    plugin_support::md5_context md5;
    md5.update(bytes.data(), bytes.size());
    md5.final(key.bytes_);
    return key;
}

} // namespace halvesta
