#include "shell/common/locale.h"

#include "support/environment.h"

#include <QCoreApplication>
#include <gtest/gtest.h>

namespace shell {
namespace {

TEST(locale, texts_are_those_of_the_user_s_language) {
    CLocaleModule& module = CLocaleModule::Instance();
    EXPECT_EQ(LoadLocaleString(276), ""); // nothing is loaded yet
    for (const auto& [lang, text] : {std::pair{"en_US.UTF-8", "Syncing…"}, {"zh_CN.UTF-8", "正在同步…"}}) {
        const environment language({"LC_ALL", "LC_MESSAGES", "LANG"}, {{"LANG", lang}});
        ASSERT_TRUE(module.Load(0));
        EXPECT_EQ(LoadLocaleString(276), text);
        EXPECT_EQ(LoadLocaleString(99'999), "");
    }
    module.Release();
}

TEST(locale, is_that_of_qt_s_texts_too) {
    for (const auto& [lang, yes] : {std::pair{"de_DE.UTF-8", "&Yes"}, {"zh_HK.UTF-8", "是(&Y)"}}) {
        const environment language({"LC_ALL", "LC_MESSAGES", "LANG"}, {{"LANG", lang}});
        int count = 0;
        const QCoreApplication application(count, nullptr);
        ASSERT_TRUE(CLocaleModule::Instance().Load(0));
        QTranslator texts;
        load_qt_texts(texts);
        EXPECT_EQ(QCoreApplication::translate("QPlatformTheme", "&Yes"), yes) << lang;
    }
    CLocaleModule::Instance().Release();
}

TEST(locale, an_unknown_language_keeps_the_name_of_the_last_one) {
    CLocaleModule& module = CLocaleModule::Instance();
    const std::pair<int, const char*> cases[] = {
        {5, ""}, {0, "zh-CN"}, {1, "zh-TW"}, {2, "en-US"}, {-1, "en-US"}};
    for (const auto& [language, name] : cases) {
        EXPECT_TRUE(module.Load(language));
        EXPECT_EQ(module.GetLanguageName(), name) << language;
    }
    module.Release();
}

TEST(locale, arguments_are_inserted_as_they_are) {
    const environment language({"LC_ALL", "LC_MESSAGES", "LANG"}, {{"LANG", "C"}});
    ASSERT_TRUE(CLocaleModule::Instance().Load(0));
    EXPECT_EQ(FormatLocaleString(274, {"%s", "12.5%", "%1"}), "%s (12.5%) of %1 used");
    EXPECT_EQ(FormatLocaleString(274, {"1GB"}), "1GB (%s) of %s used");
    EXPECT_EQ(FormatLocaleString(276, {"unused"}), "Syncing…");
    CLocaleModule::Instance().Release();
}

} // namespace
} // namespace shell
