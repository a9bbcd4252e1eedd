#include "companions/converter/control_file.h"

#include "platform/text/text.h"

#include <algorithm>
#include <bit>

namespace tarnwick {
namespace {

constexpr std::size_t head_size = 3; // of a record: its data's size and its id
constexpr std::size_t file_path_record_size = 1024;
constexpr std::size_t max_records_size = 0xFFFF; // the header has 16 bits for it
constexpr std::string_view digits = "0123456789ABCDEF";

std::string to_big_endian(std::size_t value, int bytes) {
    std::string text;
    while (bytes-- > 0) text += static_cast<char>(value >> 8 * bytes);
    return text;
}

std::uint32_t from_big_endian(std::string_view bytes) {
    std::uint32_t value = 0;
    for (const char byte : bytes) value = value << 8 | static_cast<unsigned char>(byte);
    return value;
}

std::string make_header(std::size_t records_size) {
    const std::string header_size(1, 7);
    return to_big_endian(0, 2) + header_size + to_big_endian(1, 2) + to_big_endian(records_size, 2);
}

// Returns the size of a record in the file.
std::size_t record_size(record id, std::size_t data_size) {
    return id == record::file_path ? file_path_record_size : head_size + data_size;
}

} // namespace

CQxPersist::CQxPersist(std::string_view content) {
    const control_file_error damage("the control file is damaged");
    const std::size_t header_size = make_header(0).size();
    if (content.size() < header_size || !content.starts_with(make_header(content.size() - header_size)))
        throw damage;
    for (content.remove_prefix(header_size); !content.empty();) {
        if (content.size() < head_size) throw damage;
        const std::size_t data_size = from_big_endian(content.substr(0, 2));
        const auto id = static_cast<record>(content[2]);
        const std::size_t size = record_size(id, data_size);
        if (size > content.size() || head_size + data_size > size) throw damage;
        const std::string_view data = content.substr(head_size, data_size);
        if (id == record::bitfield)
            set_bitfield(data);
        else
            find_or_add(id) = data;
        content.remove_prefix(size);
    }
}

std::string CQxPersist::content() const {
    std::string records;
    for (const auto& [id, data] : records_) {
        const std::size_t end = records.size() + record_size(id, data.size());
        records += to_big_endian(data.size(), 2) + static_cast<char>(id) + data;
        records.resize(end);
    }
    if (records.size() > max_records_size) throw control_file_error("its values are too long together");
    return make_header(records.size()) + records;
}

std::string_view CQxPersist::read(record id) const {
    const auto found = std::ranges::find(records_, id, &entry::id);
    return found == records_.end() ? std::string_view() : found->data;
}

std::string& CQxPersist::find_or_add(record id) {
    const auto found = std::ranges::find(records_, id, &entry::id);
    return found == records_.end() ? records_.emplace_back(entry{id, {}}).data : found->data;
}

std::uint32_t CQxPersist::number(record id) const {
    const std::string_view data = read(id);
    return data.empty() && id == record::parameter_folder ? 1 : from_big_endian(data);
}

void CQxPersist::set_number(record id, std::uint32_t value) {
    const bool is_count = id == record::peers_count || id == record::seeds_count;
    find_or_add(id) = to_big_endian(value, is_count ? 4 : 2);
}

std::string CQxPersist::text(record id) const {
    return platform::to_utf8(*platform::from_code_page(platform::gbk_code_page, read(id)));
}

void CQxPersist::set_text(record id, std::string_view utf8) {
    std::string encoded = *platform::to_code_page(platform::gbk_code_page, platform::to_utf16(utf8));
    if (id == record::file_path && head_size + encoded.size() > file_path_record_size)
        throw control_file_error("the file path is too long");
    find_or_add(id) = std::move(encoded);
}

void CQxPersist::init_bitfield(std::size_t bit_count) {
    find_or_add(record::bitfield).assign((bit_count + 7) / 8 * 2, '0');
}

void CQxPersist::set_bitfield(std::string_view text) {
    std::string upper(text);
    for (char& c : upper)
        if (c >= 'a') c = static_cast<char>(c - 'a' + 'A');
    if (upper.find_first_not_of(digits) != upper.npos)
        throw control_file_error("the bitfield is not hexadecimal");
    if (upper.size() % 2 != 0) upper.replace(upper.size() - 1, 1, "00");
    find_or_add(record::bitfield) = std::move(upper);
}

void CQxPersist::set_bit(std::size_t index, bool value) {
    char& digit = find_or_add(record::bitfield).at(index / 4);
    const std::size_t bit = 8 >> index % 4, others = digits.find(digit) & ~bit;
    digit = digits[value ? others | bit : others];
}

void CQxPersist::clear_all_bits() {
    std::ranges::fill(find_or_add(record::bitfield), '0');
}

std::size_t CQxPersist::count_set_bits() const {
    std::size_t count = 0;
    for (const char digit : read(record::bitfield))
        count += static_cast<std::size_t>(std::popcount(digits.find(digit)));
    return count;
}

} // namespace tarnwick
