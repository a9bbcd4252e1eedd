#include "companions/converter/control_file.h"

#include <gtest/gtest.h>

namespace tarnwick {
namespace {

TEST(control_file, gives_back_what_was_written) {
    CQxPersist file;
    EXPECT_EQ(file.number(record::parameter_folder), 1u);
    EXPECT_EQ(file.number(record::status), 0u);
    EXPECT_EQ(file.text(record::url), "");
    file.set_text(record::url, "http://a.example/");
    file.set_number(record::status, 65'539);
    file.set_number(record::seeds_count, 4'000'000'000);
    file.set_text(record::file_path, "D:\\电影");
    file.set_bitfield("aBc");
    file.set_text(record::url, "http://b.example/?电影"); // longer, in the same place

    const CQxPersist same(file.content());
    EXPECT_EQ(same.text(record::url), "http://b.example/?电影");
    EXPECT_EQ(same.number(record::status), 3u);
    EXPECT_EQ(same.number(record::seeds_count), 4'000'000'000);
    EXPECT_EQ(same.text(record::file_path), "D:\\电影");
    EXPECT_EQ(same.text(record::bitfield), "AB00");
    EXPECT_EQ(same.number(record::parameter_folder), 1u);
    EXPECT_EQ(same.content(), file.content());
}

TEST(control_file, sets_and_clears_single_bits) {
    CQxPersist file;
    file.init_bitfield(12);
    EXPECT_EQ(file.text(record::bitfield), "0000");
    for (const std::size_t index : {0, 3, 9, 11, 11}) file.set_bit(index, true);
    EXPECT_EQ(file.text(record::bitfield), "9050");
    EXPECT_EQ(file.count_set_bits(), 4u);
    file.set_bit(3, false);
    file.set_bit(4, false);
    EXPECT_EQ(file.text(record::bitfield), "8050");
    EXPECT_THROW(file.set_bit(16, true), std::out_of_range);
    file.clear_all_bits();
    EXPECT_EQ(file.text(record::bitfield), "0000");
    EXPECT_EQ(file.count_set_bits(), 0u);
}

TEST(control_file, is_refused_if_it_is_damaged) {
    using namespace std::string_literals;
    const auto refuses = [](const std::string& records) {
        const std::string size{static_cast<char>(records.size() >> 8), static_cast<char>(records.size())};
        try {
            CQxPersist file("\0\0\7\0\1"s + size + records);
            return false;
        } catch (const control_file_error&) {
            return true;
        }
    };
    const std::string status = "\0\2\x12\0\3"s;
    EXPECT_FALSE(refuses(status));
    EXPECT_TRUE(refuses(status + "\0\2"s)) << "no id";
    EXPECT_TRUE(refuses(status + "\0\2\x13\0"s)) << "a number that is cut short";
    EXPECT_TRUE(refuses("\0\1\x1A"s + "a")) << "a file path's record that is cut short";
    EXPECT_TRUE(refuses("\x03\xFE\x1A"s + std::string(1022, 'a'))) << "a file path that is too long";
    EXPECT_TRUE(refuses("\0\2\x19"s + "F-")) << "a bitfield with other characters";
    EXPECT_THROW(CQxPersist("\0\0\7\0\1\0\5"s), control_file_error) << "no records";
    EXPECT_THROW(CQxPersist(""), control_file_error);
}

} // namespace
} // namespace tarnwick
