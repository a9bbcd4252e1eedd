// The messages between the resolver and the name servers (RFC 1035).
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

// A query for the IPv4 addresses of one name.
class dns_package {
public:
    dns_package(std::string_view name, std::uint16_t id) : name_(name), id_(id) {}

    // Returns the encoded message. Throws format_exception if the name or one of its labels is too long.
    std::string build() const;

private:
    void put_name(std::string& message) const;

    std::string_view name_;
    std::uint16_t id_;
};

// A resource record of an answer.
struct rrecord {
    std::string owner;
    std::uint16_t type;
    std::uint32_t ttl;   // in seconds
    std::string address; // dotted; for type A
    std::string alias;   // for type CNAME
};

// A parsed answer. Parsing stops at the first malformed record; the records before it are kept.
class adns_answer {
public:
    explicit adns_answer(std::span<const std::uint8_t> message);

    bool is_response() const { return is_response_; }
    std::uint16_t id() const { return id_; }
    std::uint8_t response_code() const { return response_code_; }

    // Returns the name in the answer's question; empty unless there is exactly one question.
    const std::string& question_name() const { return question_name_; }
    bool is_about_addresses() const { return question_type_ == type_a && question_class_ == class_in; }

    const std::vector<rrecord>& records() const { return records_; } // the non-empty records of class IN

private:
    void parse();
    bool read_record(std::size_t& position);
    bool read_name(std::size_t& position, std::size_t end, std::string& name) const;
    std::uint32_t number(std::size_t position, std::size_t size) const;

    std::span<const std::uint8_t> message_; // used only during parsing
    bool is_response_ = false;
    std::uint16_t id_ = 0;
    std::uint8_t response_code_ = 0;
    std::string question_name_;
    std::uint16_t question_type_ = 0;
    std::uint16_t question_class_ = 0;
    std::vector<rrecord> records_;
};

} // namespace framework
