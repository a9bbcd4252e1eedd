#include "sync_engine/session/texts/locale_module.h"

#include "support/environment.h"

#include <gtest/gtest.h>
#include <map>

namespace halvesta {
namespace {

// Returns all texts that a user with this LANG gets, by id.
std::map<text_id, std::u16string> texts_for(const char* lang) {
    const environment language({"LC_ALL", "LC_MESSAGES", "LANG"}, {{"LANG", lang}});
    locale_module locale;
    EXPECT_TRUE(locale.load());
    std::map<text_id, std::u16string> texts;
    for (std::uint32_t id = 0; id < 2000; ++id)
        if (std::u16string text = locale.load_string(text_id{id}); !text.empty()) texts[text_id{id}] = text;
    return texts;
}

TEST(locale_module, speaks_the_user_s_language) {
    const std::pair<const char*, std::u16string> cases[] = {
        {"C", u"Not logged in"}, {"de_DE.UTF-8", u"Not logged in"}, {"zh_CN.UTF-8", u"未登录"},
        {"zh_SG", u"未登录"},    {"zh_TW.UTF-8", u"尚未登入"},      {"zh_HK.UTF-8", u"尚未登入"},
        {"zh_MO", u"尚未登入"},
    };
    for (const auto& [lang, text] : cases) EXPECT_EQ(texts_for(lang)[text_id::logged_out], text) << lang;
}

TEST(locale_module, every_language_has_all_texts_in_a_form_that_their_users_rely_on) {
    const auto english = texts_for("C");
    for (const char* lang : {"C", "zh_CN", "zh_TW"}) {
        SCOPED_TRACE(lang);
        auto texts = texts_for(lang);
        EXPECT_EQ(texts.size(), english.size());
        for (const auto& [id, text] : texts) {
            SCOPED_TRACE(static_cast<int>(id));
            EXPECT_TRUE(english.contains(id));
            // The tray splits the transfer text into lines, and looks for the line of the details.
            EXPECT_EQ(text.find(u';') != text.npos, id == text_id::transfer_line_end);
            EXPECT_EQ(text.find(texts[text_id::transfer_details]) != text.npos,
                      id == text_id::transfer_details);
        }
        EXPECT_EQ(texts[text_id::conflict_mark].find_first_of(u"/\\?*:|\"<>"), std::u16string::npos);
    }
}

} // namespace
} // namespace halvesta
