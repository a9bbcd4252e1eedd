#include "plugin_support/crypto/seal.h"

#include "plugin_support/crypto/aes.h"
#include "plugin_support/text/hex.h"

#include <algorithm>
#include <array>
#include <charconv>

namespace plugin_support {
namespace {

constexpr std::size_t block_size = 16;
constexpr std::size_t prefix_size = 8; // the text's length in hexadecimal digits

CAES cipher_for(std::string_view key) {
    std::array<char, 16> bytes{};
    std::copy_n(key.begin(), std::min(key.size(), bytes.size()), bytes.begin());
    return CAES(bytes.size(), bytes.data());
}

} // namespace

std::string seal_string(std::string_view text, std::string_view key) {
    if (text.empty()) return {};
    std::string sealed = uint32_to_hex_be(static_cast<std::uint32_t>(text.size()));
    sealed += text;
    sealed.resize((sealed.size() + block_size - 1) / block_size * block_size, ' ');

    CAES cipher = cipher_for(key);
    for (std::size_t i = 0; i < sealed.size(); i += block_size) cipher.encrypt_block(&sealed[i], &sealed[i]);
    return sealed;
}

std::string open_string(std::string_view sealed, std::string_view key) {
    if (sealed.empty() || sealed.size() % block_size != 0) return {};
    std::string plain(sealed);
    CAES cipher = cipher_for(key);
    for (std::size_t i = 0; i < plain.size(); i += block_size) cipher.decrypt_block(&plain[i], &plain[i]);

    std::uint32_t length = 0;
    std::from_chars(plain.data(), plain.data() + prefix_size, length, 16);
    if (length > plain.size() - prefix_size) return {};
    return plain.substr(prefix_size, length);
}

} // namespace plugin_support
