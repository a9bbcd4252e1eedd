#include "plugin_support/text/base64.h"

#include <cstddef>
#include <openssl/evp.h>

namespace plugin_support {

std::string base64_encode(std::string_view bytes) {
    std::string text((bytes.size() + 2) / 3 * 4, '\0');
    EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()),
                    reinterpret_cast<const unsigned char*>(bytes.data()), static_cast<int>(bytes.size()));
    return text;
}

std::string base64_decode(std::string_view text) {
    constexpr std::string_view alphabet = "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/=";
    constexpr std::size_t padding = 64;
    std::string bytes;
    bytes.reserve(text.size() / 4 * 3);
    for (; text.size() >= 4; text.remove_prefix(4)) {
        std::size_t value[4];
        for (int i = 0; i < 4; ++i)
            if ((value[i] = alphabet.find(text[i])) == alphabet.npos) return {};
        // A padding character drops the byte that would end in it.
        if (value[1] != padding) bytes += static_cast<char>(value[0] << 2 | value[1] >> 4);
        if (value[2] != padding) bytes += static_cast<char>(value[1] << 4 | value[2] >> 2);
        if (value[3] != padding) bytes += static_cast<char>(value[2] << 6 | value[3]);
    }
    return bytes;
}

} // namespace plugin_support
