// Messages as name servers write them.
#pragma once

#include "framework/dns/dns_message.h"

#include <initializer_list>

namespace framework {

inline std::string big_endian(std::uint32_t value, std::size_t size) {
    std::string bytes;
    while (size-- != 0) bytes.push_back(static_cast<char>(value >> 8 * size));
    return bytes;
}

// Returns a resource record for the queried name.
inline std::string record(std::uint16_t type, std::uint32_t ttl, std::string_view data,
                          std::uint16_t record_class = class_in) {
    return "\xC0\x0C" + big_endian(type, 2) + big_endian(record_class, 2) + big_endian(ttl, 4) +
           big_endian(static_cast<std::uint32_t>(data.size()), 2) + std::string(data);
}

inline std::string answer_to(std::string query, std::initializer_list<std::string> records, int code = 0) {
    query[2] = '\x81';
    query[3] = static_cast<char>(0x80 | code);
    query[7] = static_cast<char>(records.size());
    for (const std::string& each : records) query += each;
    return query;
}

inline adns_answer read_answer(std::string_view message) {
    return adns_answer({reinterpret_cast<const std::uint8_t*>(message.data()), message.size()});
}

} // namespace framework
