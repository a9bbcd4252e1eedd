#include "plugin_support/text/charset.h"

#include "platform/text/text.h"
#include "plugin_support/text/character_iterator.h"
#include "support/failure_of.h"
#include "support/gbk_service.h"

#include <gtest/gtest.h>
#include <memory>

namespace plugin_support {
namespace {

TEST(charset, converts_what_the_language_service_knows) {
    EXPECT_EQ(to_utf8(chinese_gbk), chinese_gbk) << "without the service";

    charset_analyser& analyser = charset_analyser::instance();
    bool alive = false;
    EXPECT_EQ(analyser.set_mlang(platform::make_object<gbk_service>(alive).get()), 1);
    analyser.set_mlang(nullptr);
    EXPECT_EQ(detect_code_page(chinese_gbk), 936);
    EXPECT_EQ(to_utf8(chinese_gbk), chinese);
    EXPECT_EQ(to_ansi(chinese_gbk), chinese);
    EXPECT_EQ(to_utf8(chinese), chinese);
    EXPECT_EQ(to_utf8("\xFF\xFE"), "\xFF\xFE");
    const std::string longest = chinese_gbk + std::string(1018, 'x');
    EXPECT_EQ(to_utf8(longest).size(), 1024);
    EXPECT_EQ(to_utf8(longest + 'x'), longest + 'x');

    EXPECT_EQ(analyser.release(), 1);
    EXPECT_TRUE(alive);
    EXPECT_EQ(analyser.release(), 0);
    EXPECT_FALSE(alive);
    EXPECT_EQ(detect_code_page(chinese_gbk), 0);
}

struct walk {
    const char* name;
    std::uint32_t code_page;
    std::string text;
    std::vector<int> lengths;
};

TEST(character_iterator, walks_character_by_character) {
    const walk cases[] = {
        {"three bytes and one", 65001, "\xE4\xB8\xAD\x41", {3, 1}},
        {"a continuation byte by itself", 65001, "\x80", {1}},
        {"up to a zero byte", 65001, std::string("a\0b", 3), {1}},
        {"nothing", 65001, "", {}},
        {"GBK", 936, chinese_gbk + "A", {2, 2, 1}},
        {"a byte that GBK lacks",
         936,
         "\xFF"
         "A",
         {1, 1}},
        {"one byte each", 1252, "\xE4\xF6", {1, 1}},
    };
    for (const walk& c : cases) {
        std::unique_ptr<character_iterator> iterator;
        const int length = static_cast<int>(c.text.size());
        if (c.code_page == platform::utf8_code_page)
            iterator = std::make_unique<utf_8_decoder>(c.text.data(), length);
        else
            iterator = std::make_unique<common_char_iterator>(c.code_page, c.text.data(), length);
        EXPECT_TRUE(iterator->is_valid());
        for (int round = 0; round < 2; ++round) {
            EXPECT_EQ(iterator->reset(), c.lengths.size()) << c.name;
            std::vector<int> lengths;
            while (!iterator->at_end()) lengths.push_back(iterator->next());
            EXPECT_EQ(lengths, c.lengths) << c.name;
        }
    }
}

TEST(character_iterator, refuses_what_is_no_utf_8) {
    for (const std::string& text :
         {std::string("\xE4\xB8\x41"), std::string("\xE4\xB8"), std::string("a\xC3")}) {
        utf_8_decoder decoder(text.data(), static_cast<int>(text.size()));
        char buffer[8];
        EXPECT_FALSE(decoder.is_valid());
        EXPECT_EQ(failure_of([&] { decoder.reset(); }), "not utf-8");
        EXPECT_EQ(decoder.to_ansi(buffer, sizeof buffer), 0);
        EXPECT_EQ(failure_of([&] { decoder.to_ansi(buffer, 0); }), "destination buffer error");
    }
}

TEST(character_iterator, converts_the_whole_text) {
    char buffer[16];
    utf_8_decoder decoder(chinese.data(), 6);
    EXPECT_EQ(std::string(buffer, decoder.to_ansi(buffer, sizeof buffer)), chinese);
    EXPECT_EQ(failure_of([&] { decoder.to_ansi(buffer, 5); }), "WideCharToMultiByte call error, code:122");

    common_char_iterator gbk(936, chinese_gbk.data(), 4);
    gbk.reset();
    EXPECT_EQ(std::string(buffer, gbk.to_ansi(buffer, sizeof buffer)), chinese);

    const std::string too_long(1025, 'x');
    EXPECT_EQ(failure_of([&] { common_char_iterator(936, too_long.data(), 1025); }),
              "MultiByteToWideChar call error, code:122");
    common_char_iterator full(936, too_long.data(), 1024);
    EXPECT_EQ(full.reset(), 1024);
}

} // namespace
} // namespace plugin_support
