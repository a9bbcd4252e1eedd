#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <cstring>
#include <string_view>

namespace halvesta {

// The 16 bytes that identify a path, in memory and in the journal. Two paths have the same key if they differ
// only in the case of A to Z.
class path_key {
public:
    static constexpr std::size_t size = 16;

    path_key() = default; // of no path
    // Returns the key with these bytes, or that of no path if their number is wrong.
    static path_key from_bytes(std::string_view bytes);

    std::string_view bytes() const { return {reinterpret_cast<const char*>(bytes_.data()), size}; }
    explicit operator bool() const { return *this != path_key(); }
    auto operator<=>(const path_key&) const = default;

    struct hash {
        std::size_t operator()(const path_key& key) const noexcept {
            std::size_t value; // the bytes are a digest already
            std::memcpy(&value, key.bytes_.data(), sizeof value);
            return value;
        }
    };

private:
    friend path_key make_path_key(std::u16string_view server_path);

    std::array<std::uint8_t, size> bytes_{};
};

// Returns the key of a path as the service names it: "/docs/a.txt". An empty path has that of no path.
path_key make_path_key(std::u16string_view server_path);

} // namespace halvesta
