#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>
#include <string_view>
#include <vector>

namespace tarnwick {

enum class record : std::uint8_t {
    protocol = 17,
    status,
    priority,
    hidden_flag,
    peers_count,
    seeds_count,
    parameter_folder,
    url,
    bitfield,
    file_path,
};

// Thrown for a value that the format cannot hold, and for a damaged file; what() says which.
class control_file_error : public std::runtime_error {
    using runtime_error::runtime_error;
};

// The binary control file of a task: a header, then the records, in the order in which they were first set.
// Numbers are big-endian, texts are GBK, and the file path's record has a fixed size. Without a record, a
// value is 0 or empty, and only the parameter folder is 1.
class CQxPersist {
public:
    CQxPersist() = default;
    explicit CQxPersist(std::string_view content); // reads all records of a file
    std::string content() const;

    std::uint32_t number(record id) const;
    void set_number(record id, std::uint32_t value); // the counts have 32 bits, other numbers keep the low 16
    std::string text(record id) const;               // in UTF-8, as in set_text
    void set_text(record id, std::string_view utf8);

    // The bitfield is a text of hexadecimal digits, each of which holds four bits, the highest first.
    void init_bitfield(std::size_t bit_count);   // all clear
    void set_bitfield(std::string_view digits);  // an odd last digit counts as 0
    void set_bit(std::size_t index, bool value); // throws std::out_of_range behind the last byte
    void clear_all_bits();
    std::size_t count_set_bits() const;

private:
    struct entry {
        record id;
        std::string data;
    };
    std::string_view read(record id) const; // empty if there is no record
    std::string& find_or_add(record id);

    std::vector<entry> records_;
};

} // namespace tarnwick
