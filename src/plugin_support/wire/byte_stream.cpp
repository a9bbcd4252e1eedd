#include "plugin_support/wire/byte_stream.h"

#include <cstring>

namespace plugin_support {
namespace {

// "string length [9] is greater than buffer size[5]! it's illegal!"
[[noreturn]] void refuse(const char* what, std::size_t length, const char* limit, std::size_t left,
                         const char* end) {
    throw p2p_cmd_exception(what + std::to_string(length) + limit + std::to_string(left) + end);
}

} // namespace

void byte_stream::write_bytes(const void* bytes, std::size_t count) {
    if (count == 0) return;
    if (count > left_ || !writable_)
        throw p2p_cmd_exception_insufficient_write("buffer is insufficient to write!");
    std::memcpy(cursor_, bytes, count);
    skip(count);
    written_ += count;
}

void byte_stream::write_string(std::string_view text) {
    write_u32(network_order(static_cast<std::uint32_t>(text.size())));
    write_bytes(text.data(), text.size());
}

void byte_stream::write_string_host_order(std::string_view text) {
    write_u32(static_cast<std::uint32_t>(text.size()));
    write_bytes(text.data(), text.size());
}

void byte_stream::write_cid(std::span<const std::uint8_t, 20> id) {
    write_u32(id.size());
    write_bytes(id.data(), id.size());
}

void byte_stream::read_bytes(void* bytes, std::size_t count) {
    if (count > left_) refuse("copy bytes count[", count, "] is greater than buffer size[", left_, "].");
    take(bytes, count);
}

std::string byte_stream::read_string() {
    return read_text(network_order(read_u32()));
}

std::string byte_stream::read_string_host_order() {
    return read_text(read_u32());
}

std::string byte_stream::read_text(std::uint32_t length) {
    if (length > left_)
        refuse("string length [", length, "] is greater than buffer size[", left_, "]! it's illegal!");
    std::string text(length, '\0');
    take(text.data(), length);
    return text;
}

void byte_stream::read_cid(std::span<std::uint8_t, 20> id) {
    const std::uint32_t length = read_u32();
    if (length > std::min(left_, id.size()))
        refuse("cid length [", length, "] is greater than buffer size[", left_, "]! it's illegal!");
    std::ranges::fill(id, 0);
    take(id.data(), length);
}

void byte_stream::skip(std::size_t count) {
    if (count > left_) refuse("len [", count, "] is greater than buffer size[", left_, "]");
    cursor_ += count;
    left_ -= count;
}

void byte_stream::take(void* bytes, std::size_t count) {
    std::copy_n(cursor_, count, static_cast<std::uint8_t*>(bytes));
    skip(count);
    read_ += count;
}

} // namespace plugin_support
