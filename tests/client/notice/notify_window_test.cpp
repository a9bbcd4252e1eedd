/*
 * Drives the popup and the page in it on a screen in memory: how long it stays, what the mouse
 * does to it, and how it grows with its text. The popup reports through clicked and ended, which
 * the fixture counts. It slides in while events are handled, so the tests that look at its final
 * place or click it wait for slides_in after SetTexts.
 */
#include "client/notice/notify_window.h"

#include "client/event_loop.h"
#include "client/images/images.h"
#include "client/offscreen_application.h"
#include "client/text/locale.h"
#include "support/fast_clock.h"

#include <QAbstractButton>
#include <QEnterEvent>
#include <QPainter>
#include <QScreen>
#include <gtest/gtest.h>

namespace {

using namespace client;

class notify_window : public testing::Test {
protected:
    notify_window() { CLocaleModule::Instance().Load(0); }

    // A popup that is counted when it is clicked and when it ends.
    CTaskbarNotifyWnd& open(int stay_time) {
        // As a popup that has ended is not deleted by the tests, it has to go by itself. Only the
        // test that ends with ends at 0 deletes its popup.
        auto* const popup = new CTaskbarNotifyWnd(stay_time);
        popup->clicked = [this] { ++clicks; };
        popup->ended = [this] { ++ends; };
        return *popup;
    }

    static bool slides_in(const CTaskbarNotifyWnd& popup) {
        // 87 is the height with short texts. A longer text makes the popup higher, hence no test
        // for equality.
        return run_until([&] { return popup.isVisible() && popup.height() >= 87; });
    }

    // Clicks the part of the popup that reads out this name.
    static void click(const CTaskbarNotifyWnd& popup, const QString& name) {
        for (auto* const part : popup.findChildren<QAbstractButton*>())
            if (part->accessibleName() == name) part->click();
    }

    int clicks = 0, ends = 0;

private:
    const fast_clock clock_{100};
    const offscreen_application application_;
};

TEST_F(notify_window, ends_when_its_time_is_over_though_its_texts_change) {
    CTaskbarNotifyWnd& popup = open(5000);
    // If a new text started the time again, the popup would never end.
    EXPECT_TRUE(run_until([&] {
        // Once it has ended, the popup may already be deleted and must not be touched.
        if (!ends) popup.SetTexts("title", "body");
        return ends > 0;
    }));
    EXPECT_EQ(clicks, 0);
}

TEST_F(notify_window, stays_while_the_mouse_is_on_it) {
    CTaskbarNotifyWnd& popup = open(5000);
    popup.SetTexts("title", "body");
    QEnterEvent enter({}, {}, {});
    QApplication::sendEvent(&popup, &enter); // while it still slides in
    ASSERT_TRUE(slides_in(popup));
    run_for(200);
    EXPECT_EQ(ends, 0);
    QEvent leave(QEvent::Leave);
    QApplication::sendEvent(&popup, &leave);
    // The mouse may only hold up the end: after it has left, the popup still has to go without a
    // click.
    EXPECT_TRUE(run_until([&] { return ends == 1; }));
}

TEST_F(notify_window, stays_until_it_is_clicked_or_closed) {
    // A click on the body counts as clicked and ends the popup; the part that is named by text 411
    // just ends it.
    for (const QString& part : {QString("body"), LoadLocaleString(411)}) {
        clicks = ends = 0;
        CTaskbarNotifyWnd& popup = open(notice::until_closed);
        popup.SetTexts("title", "body");
        ASSERT_TRUE(slides_in(popup));
        run_for(100);
        EXPECT_EQ(ends, 0);
        click(popup, part);
        EXPECT_FALSE(popup.isVisible());
        EXPECT_EQ(ends, 1);
        EXPECT_EQ(clicks, part == "body" ? 1 : 0);
    }
}

TEST_F(notify_window, grows_on_the_work_area) {
    CTaskbarNotifyWnd& popup = open(notice::until_closed);
    popup.SetTexts("title", "body");
    ASSERT_TRUE(slides_in(popup));
    const QRect work_area = popup.screen()->availableGeometry();
    // Qt's bottomRight is the last pixel inside a rectangle. With a right edge at 799 the popup
    // starts at 799 - 229 = 570 and covers 230 columns, up to 799.
    EXPECT_EQ(popup.geometry(), QRect(work_area.bottomRight() - QPoint(229, 86), QSize(230, 87)));

    // A name without spaces has to be broken inside. The popup then grows upwards, and its lower
    // right corner stays.
    popup.SetTexts("title", "/home/anna/" + QString("x").repeated(234));
    EXPECT_GT(popup.height(), 87);
    EXPECT_EQ(popup.geometry().bottomRight(), work_area.bottomRight());

    popup.SetTexts("title", QString("word ").repeated(10'000));
    // However long the text, the popup stays on the work area and leaves at most 28 pixels of its
    // height free.
    EXPECT_GT(popup.height(), work_area.height() - 29);
    EXPECT_TRUE(work_area.contains(popup.geometry()));

    popup.SetTexts("title", "body");
    EXPECT_EQ(popup.height(), 87);
    delete &popup;
    // Deleting a popup is no end of its own, so ended is not called.
    EXPECT_EQ(ends, 0);
}

// A skin whose middle has another colour than its border
TEST_F(notify_window, stretches_only_the_middle_of_its_skin) {
    QPixmap skin(298, 87);
    skin.fill(Qt::red);
    // Leaves a red border of 8 rows above and 87 - 8 - 71 = 8 below. The painter is gone after
    // this statement, before the skin is used.
    QPainter(&skin).fillRect(8, 8, 214, 71, Qt::blue);
    notice_page page(skin);
    page.SetTexts({}, QString("a\n").repeated(10), 500);
    const QImage picture = page.grab().toImage();
    ASSERT_GT(picture.height(), 87);
    int border = 0;
    for (int y = 0; y < picture.height(); ++y) border += picture.pixelColor(100, y) == Qt::red;
    // 8 rows from the top and 8 from the bottom. If the whole skin were stretched, the border
    // would grow with it.
    EXPECT_EQ(border, 16);
}

} // namespace
