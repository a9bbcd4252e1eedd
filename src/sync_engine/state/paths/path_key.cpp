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

path_key make_path_key(std::u16string_view server_path) {
    path_key key;
    if (server_path.empty()) return key;
    std::u16string folded(server_path);
    for (char16_t& c : folded) c = ascii_to_lower(c);
    plugin_support::md5_context md5;
    md5.update(folded.data(), 2 * folded.size());
    md5.final(key.bytes_);
    return key;
}

} // namespace halvesta
