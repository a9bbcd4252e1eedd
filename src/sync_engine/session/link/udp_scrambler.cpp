#include "sync_engine/session/link/udp_scrambler.h"

#include <algorithm>
#include <array>
#include <random>

namespace halvesta {
namespace {

// How a payload byte is combined with the key.
enum algorithm : std::int32_t {
    encryption_algorithm_1 = 1, // exclusive or
    encryption_algorithm_2 = 2, // sum
    encryption_algorithm_3 = 3, // difference
};

constexpr std::size_t min_header = max_scrambler_header - 1;
constexpr int type_shift = 5;

bool is_algorithm(std::int32_t type) {
    return type >= encryption_algorithm_1 && type <= encryption_algorithm_3;
}

// A header, which is also the key. The key changes with every byte, so it serves for one pass.
class scrambler_key {
public:
    explicit scrambler_key(std::string_view header) {
        header.copy(reinterpret_cast<char*>(bytes_.data()), max_scrambler_header);
        length_ = min_header + (bytes_[4] & 1);
    }

    static scrambler_key random(std::int32_t type) {
        std::random_device source;
        std::string header(max_scrambler_header, '\0');
        std::ranges::generate(header, [&] { return static_cast<char>(source()); });
        header[0] = static_cast<char>(type << type_shift | (header[0] & 0x1F));
        scrambler_key key(header);
        for (const std::size_t at : {key.length_ - 2, key.length_ - 1}) key.bytes_[at] = key.check_byte(at);
        return key;
    }

    std::int32_t type() const { return bytes_[0] >> type_shift; }
    std::string_view header() const { return {reinterpret_cast<const char*>(bytes_.data()), length_}; }
    bool is_valid() const {
        return is_algorithm(type()) && bytes_[length_ - 2] == check_byte(length_ - 2) &&
               bytes_[length_ - 1] == check_byte(length_ - 1);
    }

    // Returns the key byte for the next byte of the payload.
    std::uint8_t next() {
        const std::size_t at = position_;
        position_ = (position_ + 1) % length_;
        return bytes_[at] ^= static_cast<std::uint8_t>(bytes_[position_] + 61);
    }

private:
    std::uint8_t check_byte(std::size_t at) const {
        return static_cast<std::uint8_t>((5 * bytes_[at - 1]) ^ (149 + 3 * at));
    }

    std::array<std::uint8_t, max_scrambler_header> bytes_{};
    std::size_t length_;
    std::size_t position_ = 0;
};

enum class direction { scramble, unscramble };

std::string transform(scrambler_key key, direction way, std::string_view text) {
    const std::int32_t type = key.type();
    std::string out(text);
    for (char& byte : out) {
        const int mask = key.next();
        if (type == encryption_algorithm_1)
            byte = static_cast<char>(byte ^ mask);
        else if (type == encryption_algorithm_2)
            byte = static_cast<char>(way == direction::scramble ? byte + mask : byte - mask);
        else
            byte = static_cast<char>(mask - byte);
    }
    return out;
}

} // namespace

std::string udp_scramble(std::int32_t type, std::string_view payload) {
    if (!is_algorithm(type)) return std::string(payload);
    const scrambler_key key = scrambler_key::random(type);
    return std::string(key.header()) + transform(key, direction::scramble, payload);
}

std::optional<std::string> udp_unscramble(std::string_view datagram) {
    const scrambler_key key(datagram);
    const std::size_t header = key.header().size();
    if (datagram.size() < header || !key.is_valid()) return std::nullopt;
    return transform(key, direction::unscramble, datagram.substr(header));
}

} // namespace halvesta
