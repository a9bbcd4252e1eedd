#include "host/objects/zu_data.h"

#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

using pindrel::CZuData;
using plugin_support::CStringSetter;
using plugin_support::STRING_EX;

com_ptr<IZuData> make_record(const char* bencode = "d4:name0:e") {
    auto record = com_ptr<IZuData>::attach(new CZuData);
    EXPECT_EQ(record->Decode(STRING_EX(bencode)), S_OK);
    return record;
}

std::string encode(IZuData& record) {
    std::string text;
    CStringSetter setter(&text);
    EXPECT_EQ(record.Encode(&setter), S_OK);
    return text;
}

TEST(record, keeps_named_values) {
    CZuData record;
    EXPECT_EQ(encode(record), "d4:name0:e");
    EXPECT_EQ(record.SetName(STRING_EX("task")), S_OK);
    EXPECT_EQ(record.SetInt64(STRING_EX("n"), -7), S_OK);
    EXPECT_EQ(record.SetString({1, "text up to its NUL"}, {2, "text"}), S_OK);
    EXPECT_EQ(encode(record), "d1:ni-7e4:name4:task18:text up to its NUL2:tee");

    std::int64_t number = 0;
    std::string text;
    CStringSetter setter(&text);
    EXPECT_EQ(record.GetInt64(STRING_EX("n"), &number), S_OK);
    EXPECT_EQ(number, -7);
    EXPECT_EQ(record.GetName(&setter), S_OK);
    EXPECT_EQ(text, "task");

    EXPECT_EQ(record.GetInt64(STRING_EX("absent"), &number), E_FAIL);
    EXPECT_EQ(record.GetInt64(STRING_EX("name"), &number), E_UNEXPECTED);
    EXPECT_EQ(record.GetString(STRING_EX("n"), &setter), E_UNEXPECTED);
    EXPECT_EQ(record.GetInt64(STRING_EX(""), &number), E_INVALIDARG);
    EXPECT_EQ(record.GetInt64(STRING_EX("n"), nullptr), E_INVALIDARG);
    EXPECT_EQ(number, -7);
    EXPECT_EQ(text, "task");
}

TEST(record, is_empty_after_a_text_it_cannot_read) {
    const auto record = make_record("d1:ai1ee");
    EXPECT_EQ(record->Decode(STRING_EX("d1:ai1e")), E_FAIL);
    EXPECT_EQ(encode(*record), "");
    EXPECT_EQ(record->SetInt64(STRING_EX("n"), 1), S_OK);
    EXPECT_EQ(encode(*record), "d1:ni1ee");
}

TEST(record, returns_members_as_copies) {
    const auto record = make_record("d1:dd1:xi1eee");
    com_ptr<IZuData> member;
    ASSERT_EQ(record->GetData(STRING_EX("d"), member.out()), S_OK);
    EXPECT_EQ(member->SetInt64(STRING_EX("x"), 2), S_OK);
    EXPECT_EQ(encode(*record), "d1:dd1:xi1eee");
    EXPECT_EQ(record->SetData(STRING_EX("d"), member.get()), S_OK);
    EXPECT_EQ(encode(*record), "d1:dd4:name0:1:xi2eee");
}

TEST(record, copies_all_but_lists) {
    const auto from = make_record("d1:dd1:xi1ee1:ll1:xe4:name1:n1:t1:ve"), to = make_record("d3:oldi1ee");
    EXPECT_EQ(from->CopyTo(to.get()), S_OK);
    EXPECT_EQ(encode(*to), "d1:dd4:name0:1:xi1ee4:name1:n1:t1:ve");
}

TEST(record, can_be_copied_onto_and_into_itself) {
    const auto record = make_record("d4:name1:n1:xi1ee");
    EXPECT_EQ(record->CopyTo(record.get()), S_OK);
    EXPECT_EQ(encode(*record), "d4:name1:n1:xi1ee");
    EXPECT_EQ(record->SetData(STRING_EX("d"), record.get()), S_OK);
    EXPECT_EQ(encode(*record), "d1:dd4:name1:n1:xi1ee4:name1:n1:xi1ee");
}

TEST(record, can_be_copied_while_it_is_copied_onto) {
    const auto a = make_record("d1:dd1:xi1eee"), b = make_record("d1:dd1:xi1eee");
    const auto copy = [](IZuData& from, IZuData& to) {
        for (int i = 0; i < 2000; ++i) {
            EXPECT_EQ(from.CopyTo(&to), S_OK);
            EXPECT_EQ(from.SetData(STRING_EX("d"), &to), S_OK);
            from.Clear();
        }
    };
    std::thread other(copy, std::ref(*a), std::ref(*b));
    copy(*b, *a);
    other.join();
}

} // namespace
