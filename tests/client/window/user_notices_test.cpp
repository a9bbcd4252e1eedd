#include "client/messages.h"
#include "client/shell/stand_in_program.h"
#include "client/text/conversions.h"
#include "main_window_fixture.h"
#include "platform/text/text.h"
#include "platform/threads/message_queue.h"

#include <QAbstractButton>
#include <gtest/gtest.h>

namespace {

using namespace client;
using platform::to_utf16;
using platform::unique_bstr;

class user_notices : public main_window {
protected:
    user_notices() { norvek.CurrentSyncFolder = folder.path(); }

    void raise(notice_kind kind, std::u16string_view body, const std::string& path = {}) const {
        engine->raise(&IHalvestaEvents::OnFileNotice, kind, 0, unique_bstr(u"title").get(),
                      unique_bstr(body).get(), unique_bstr(to_utf16(path)).get());
        platform::dispatch_messages();
    }
    void raise_text(const std::string& text) const {
        engine->raise(&IHalvestaEvents::OnNotifyText, unique_bstr(to_utf16(text)).get());
        platform::dispatch_messages();
    }
    // Returns the part of a notice with this text, or null.
    static QAbstractButton* text_of(const std::string& text) {
        for (QWidget* const part : QApplication::allWidgets())
            if (part->accessibleName().contains(to_qstring(text)))
                return qobject_cast<QAbstractButton*>(part);
        return nullptr;
    }
    static void click(QAbstractButton* text) {
        ASSERT_TRUE(text);
        text->click();
        platform::dispatch_messages();
    }
};

TEST_F(user_notices, tell_of_each_lack_of_space_until_it_is_over) {
    const std::vector<std::string> texts{folder.native().string() + " is full",
                                         folder.native().string() + "/data is full", "too little"};
    const std::vector<std::string> paths{folder.path(), folder.path("data"), ""};
    raise(notice_kind::disk_full, u"C is full", paths[0]);
    raise(notice_kind::disk_full, u"C is full", paths[1]);
    raise(notice_kind::space_short, u"too little");
    for (const std::string& text : texts) EXPECT_TRUE(text_of(text)) << text;
    for (std::size_t i = 0; i < texts.size(); ++i) {
        raise(notice_kind::quota_cleared, u"", paths[i]);
        EXPECT_TRUE(run_until([&] { return !text_of(texts[i]); }));
        for (std::size_t other = i + 1; other < texts.size(); ++other) EXPECT_TRUE(text_of(texts[other]));
    }
}

// The notice about the space stays on the screen beside the others.
TEST_F(user_notices, open_their_own_page_on_a_click) {
    stand_in_program browser("xdg-open");
    const std::string site = "http://www.norvek.example/";
    raise(notice_kind::space_short, u"too little");

    raise_text("This is a link: /home/a/b");
    click(text_of("This is a link: /home/a/b"));
    EXPECT_EQ(browser.next_report(), "[" + site + "html/jump.html?jump=dirfail]");

    post(platform::copy_data, 2, std::string("not a text"));
    post(platform::copy_data, 1, std::string("h\0i\0\0\0x\0!", 9)); // a zero ends it
    platform::dispatch_messages();
    click(text_of(FormatLocaleString(333, {"hi"}).toStdString()));
    EXPECT_EQ(browser.next_report(), "[" + site + "]");

    click(text_of("too little"));
    EXPECT_EQ(browser.next_report(), "[" + site + "html/jump.html?jump=nospace]");
}

} // namespace
