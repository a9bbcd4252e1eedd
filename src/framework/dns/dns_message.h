// The messages between the resolver and the name servers, as RFC 1035 has them.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace framework {

inline constexpr std::uint16_t type_a = 1;
inline constexpr std::uint16_t type_cname = 5;
inline constexpr std::uint16_t class_in = 1;

// Asks for the IPv4 addresses of one name.
class dns_package {
public:
    dns_package(std::string_view name, std::uint16_t id) : name_(name), id_(id) {}

    // Throws format_exception for a name that no message can carry.
    std::string build() const;

private:
    void put_name(std::string& message) const;

    std::string_view name_;
    std::uint16_t id_;
};

// What a server says about a name.
struct rrecord {
    std::string owner;
    std::uint16_t type;
    std::uint32_t ttl;   // in seconds
    std::string address; // dotted; of type A
    std::string alias;   // of type CNAME
};

// An answer. It is read up to the first record that makes no sense; what stands before that counts.
class adns_answer {
public:
    explicit adns_answer(std::span<const std::uint8_t> message);

    bool is_response() const { return is_response_; }
    std::uint16_t id() const { return id_; }
    std::uint8_t response_code() const { return response_code_; }

    // The one question that is answered. Empty when there is none, or several.
    const std::string& question_name() const { return question_name_; }
    bool is_about_addresses() const { return question_type_ == type_a && question_class_ == class_in; }

    const std::vector<rrecord>& records() const { return records_; } // of the class IN, those with data

private:
    void parse();
    bool read_record(std::size_t& position);
    bool read_name(std::size_t& position, std::size_t end, std::string& name) const;
    std::uint32_t number(std::size_t position, std::size_t size) const;

    std::span<const std::uint8_t> message_; // looked at only while it is parsed
    bool is_response_ = false;
    std::uint16_t id_ = 0;
    std::uint8_t response_code_ = 0;
    std::string question_name_;
    std::uint16_t question_type_ = 0;
    std::uint16_t question_class_ = 0;
    std::vector<rrecord> records_;
};

} // namespace framework
