#include "framework/dns/dns_message.h"

#include "plugin_support/base/exceptions.h"
#include "plugin_support/machine/address_text.h"
#include "plugin_support/text/text_tools.h"

#include <cstring>
#include <utility>

namespace framework {
namespace {

constexpr std::size_t header_size = 12;
constexpr std::size_t max_label_length = 63;
constexpr std::size_t max_name_length = 254; // with a length byte per label, without the terminating zero

constexpr std::uint8_t pointer_bits = 0xC0;
constexpr std::uint8_t recursion_desired = 0x01;
constexpr std::uint8_t response_bit = 0x80;

void put_short(std::string& message, std::uint16_t value) {
    message.push_back(static_cast<char>(value >> 8));
    message.push_back(static_cast<char>(value));
}

} // namespace

std::string dns_package::build() const {
    std::string message;
    put_short(message, id_);
    put_short(message, recursion_desired << 8);
    put_short(message, 1); // one question, and none of the other three sections
    message.append(6, '\0');
    put_name(message);
    put_short(message, type_a);
    put_short(message, class_in);
    return message;
}

void dns_package::put_name(std::string& message) const {
    std::vector<std::string> labels;
    plugin_support::split_string(name_, '.', labels);
    std::size_t length = 0;
    for (const std::string& label : labels) {
        if (label.size() > max_label_length) throw plugin_support::format_exception("label too long.");
        length += label.size() + 1;
        if (length > max_name_length) throw plugin_support::format_exception("domain too long!");
        message.push_back(static_cast<char>(label.size()));
        message += label;
    }
    message.push_back('\0');
}

adns_answer::adns_answer(std::span<const std::uint8_t> message) : message_(message) {
    parse();
}

std::uint32_t adns_answer::number(std::size_t position, std::size_t size) const {
    std::uint32_t value = 0;
    for (const std::uint8_t byte : message_.subspan(position, size)) value = value << 8 | byte;
    return value;
}

void adns_answer::parse() {
    if (message_.size() <= header_size) return;
    id_ = static_cast<std::uint16_t>(number(0, 2));
    is_response_ = message_[2] & response_bit;
    if (!is_response_) return;
    response_code_ = message_[3] & 0x0F;

    const std::uint32_t questions = number(4, 2);
    std::size_t position = header_size;
    std::string name;
    if (questions != 1 || !read_name(position, message_.size(), name) || message_.size() - position < 4)
        return;
    question_name_ = std::move(name);
    question_type_ = static_cast<std::uint16_t>(number(position, 2));
    question_class_ = static_cast<std::uint16_t>(number(position + 2, 2));
    position += 4;

    for (std::uint32_t answers = number(6, 2); answers != 0 && read_record(position); --answers) {
    }
}

bool adns_answer::read_record(std::size_t& position) {
    rrecord record{};
    std::size_t at = position;
    if (!read_name(at, message_.size(), record.owner) || message_.size() - at < 10) return false;
    record.type = static_cast<std::uint16_t>(number(at, 2));
    const std::uint32_t record_class = number(at + 2, 2);
    record.ttl = number(at + 4, 4);
    const std::size_t length = number(at + 8, 2);
    at += 10;
    if (message_.size() - at < length) return false;
    position = at + length;

    if (record_class != class_in || length == 0) return true;
    if (record.type == type_cname && !read_name(at, position, record.alias)) return false;
    if (record.type == type_a && length == 4) {
        std::uint32_t address;
        std::memcpy(&address, &message_[at], sizeof address);
        record.address = plugin_support::ip_to_string(address);
    }
    records_.push_back(std::move(record));
    return true;
}

// Reads a name, which may end in a compression pointer. Each pointer must lead to a position before the
// labels that it ends, which rules out loops.
bool adns_answer::read_name(std::size_t& position, std::size_t end, std::string& name) const {
    std::size_t at = position;
    std::size_t first_label = position;
    bool followed_pointer = false;
    while (at < end) {
        const std::size_t length = message_[at];
        if ((length & pointer_bits) == pointer_bits) {
            if (end - at < 2) return false;
            const std::size_t target = number(at, 2) & 0x3FFF;
            if (target >= first_label) return false;
            if (!std::exchange(followed_pointer, true)) position = at + 2;
            at = first_label = target;
            end = message_.size();
        } else if (length > max_label_length || end - at <= length) {
            return false;
        } else if (length == 0) {
            if (!followed_pointer) position = at + 1;
            if (!name.empty()) name.pop_back();
            return true;
        } else {
            name.append(reinterpret_cast<const char*>(&message_[at + 1]), length).push_back('.');
            if (name.size() > max_name_length) return false;
            at += 1 + length;
        }
    }
    return false;
}

} // namespace framework
