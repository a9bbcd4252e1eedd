// Serializing the fields of commands to and from servers.
#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <concepts>
#include <cstddef>
#include <cstdint>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

namespace plugin_support {

// Thrown by command codecs. Callers distinguish failures by the exception's text.
class p2p_cmd_exception : public std::runtime_error {
public:
    using std::runtime_error::runtime_error;
};
class p2p_cmd_exception_insufficient_read : public p2p_cmd_exception {
public:
    using p2p_cmd_exception::p2p_cmd_exception;
};
class p2p_cmd_exception_insufficient_write : public p2p_cmd_exception {
public:
    using p2p_cmd_exception::p2p_cmd_exception;
};
class p2p_cmd_exception_protocol_err : public p2p_cmd_exception {
public:
    using p2p_cmd_exception::p2p_cmd_exception;
};
class p2p_cmd_exception_protocol_ver_too_high : public p2p_cmd_exception {
public:
    using p2p_cmd_exception::p2p_cmd_exception;
};

// Swaps between host order (little-endian) and network order (big-endian), in either direction.
static_assert(std::endian::native == std::endian::little);
template <std::integral T>
constexpr T network_order(T value) {
    auto bytes = std::bit_cast<std::array<std::uint8_t, sizeof value>>(value);
    std::ranges::reverse(bytes);
    return std::bit_cast<T>(bytes);
}
constexpr std::uint64_t hton64(std::uint64_t value) {
    return network_order(value);
}
constexpr std::uint64_t ntoh64(std::uint64_t value) {
    return network_order(value);
}

// Reads or writes a caller's buffer sequentially, and throws rather than pass its end. A failed number leaves
// the cursor unchanged; a failed string leaves it after the length prefix.
//
// Numbers are copied in host byte order, so the caller converts them. Strings and ids have a 32-bit length
// prefix.
class byte_stream {
public:
    byte_stream(void* buffer, std::size_t length)
        : cursor_(static_cast<std::uint8_t*>(buffer)), left_(length) {}
    byte_stream(const void* buffer, std::size_t length) // read-only
        : byte_stream(const_cast<void*>(buffer), length) {
        writable_ = false;
    }

    void write_u8(std::uint8_t value) { write_bytes(&value, sizeof value); }
    void write_u16(std::uint16_t value) { write_bytes(&value, sizeof value); }
    void write_u32(std::uint32_t value) { write_bytes(&value, sizeof value); }
    void write_u64(std::uint64_t value) { write_bytes(&value, sizeof value); }
    void write_bytes(const void* bytes, std::size_t count);
    void write_string(std::string_view text);            // length prefix in network byte order
    void write_string_host_order(std::string_view text); // length prefix in host byte order
    void write_cid(std::span<const std::uint8_t, 20> id);

    std::uint8_t read_u8() { return read_number<std::uint8_t>(); }
    std::uint16_t read_u16() { return read_number<std::uint16_t>(); }
    std::uint32_t read_u32() { return read_number<std::uint32_t>(); }
    std::uint64_t read_u64() { return read_number<std::uint64_t>(); }
    void read_bytes(void* bytes, std::size_t count);
    std::string read_string();
    std::string read_string_host_order();
    void read_cid(std::span<std::uint8_t, 20> id); // zero-pads a shorter id
    void skip(std::size_t count);                  // not counted as read or written

    const std::uint8_t* cursor() const { return cursor_; }
    std::size_t bytes_left() const { return left_; }
    std::size_t bytes_read() const { return read_; }
    std::size_t bytes_written() const { return written_; }
    void reset_read() { read_ = 0; }
    void reset_written() { written_ = 0; }

    template <std::integral T>
    T read_number();

private:
    std::string read_text(std::uint32_t length);
    void take(void* bytes, std::size_t count);

    std::uint8_t* cursor_;
    std::size_t left_;
    std::size_t read_ = 0;
    std::size_t written_ = 0;
    bool writable_ = true;
};

template <std::integral T>
T byte_stream::read_number() {
    if (sizeof(T) > left_) throw p2p_cmd_exception_insufficient_read("buffer is insufficient to read!");
    T value;
    take(&value, sizeof value);
    return value;
}

} // namespace plugin_support
