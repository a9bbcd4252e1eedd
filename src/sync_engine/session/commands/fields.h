// Serializing the fields of command bodies: numbers are big-endian; strings follow their length, wide ones as
// UTF-8; lists follow their count. A record is the fields that its fields() returns, in that order.
#pragma once

#include "plugin_support/wire/byte_stream.h"
#include "sync_engine/base/text.h"

#include <concepts>
#include <tuple>
#include <vector>

namespace halvesta {

using plugin_support::byte_stream;

template <class T>
concept field_record = requires(T& record) { record.fields(); };

constexpr std::size_t field_length(std::integral auto number) {
    return sizeof number;
}
inline std::size_t field_length(const std::string& text) {
    return 4 + text.size();
}
inline std::size_t field_length(const std::u16string& text) {
    return 4 + wide_to_utf8(text).size();
}
template <class T>
std::size_t field_length(const std::vector<T>& list) {
    std::size_t length = 4;
    for (const T& entry : list) length += field_length(entry);
    return length;
}
template <field_record Record>
std::size_t field_length(const Record& record) {
    return std::apply([](const auto&... fields) { return (0 + ... + field_length(fields)); },
                      record.fields());
}

void write_field(byte_stream& out, std::integral auto number) {
    number = plugin_support::network_order(number);
    out.write_bytes(&number, sizeof number);
}
inline void write_field(byte_stream& out, const std::string& text) {
    out.write_string(text);
}
inline void write_field(byte_stream& out, const std::u16string& text) {
    out.write_string(wide_to_utf8(text));
}
template <class T>
void write_field(byte_stream& out, const std::vector<T>& list) {
    write_field(out, static_cast<std::uint32_t>(list.size()));
    for (const T& entry : list) write_field(out, entry);
}
template <field_record Record>
void write_field(byte_stream& out, const Record& record) {
    std::apply([&](const auto&... fields) { (write_field(out, fields), ...); }, record.fields());
}

template <std::integral T>
void read_field(byte_stream& in, T& number) {
    number = plugin_support::network_order(in.read_number<T>());
}
inline void read_field(byte_stream& in, bool& flag) {
    flag = in.read_u8() != 0;
}
inline void read_field(byte_stream& in, std::string& text) {
    text = in.read_string();
}
inline void read_field(byte_stream& in, std::u16string& text) {
    text = utf8_to_wide(in.read_string());
}
// Does not reserve: the count is untrusted, so the list grows only with the data actually present.
template <class T>
void read_field(byte_stream& in, std::vector<T>& list) {
    list.clear();
    std::uint32_t count;
    for (read_field(in, count); count > 0; --count) read_field(in, list.emplace_back());
}
template <field_record Record>
void read_field(byte_stream& in, Record& record) {
    std::apply([&](auto&... fields) { (read_field(in, fields), ...); }, record.fields());
}

template <class... Fields>
void read_fields(byte_stream& in, Fields&... fields) {
    (read_field(in, fields), ...);
}

} // namespace halvesta
