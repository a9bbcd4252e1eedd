/*
 * Checks CTrayIcon through the QSystemTrayIcon that is its child: the picture, the tip and the
 * clicks. Pictures are told apart by their pixels, and clicks are played by emitting the child's
 * signal at chosen times. The fixture calls InstallIcon before each test, as the tests look at an
 * icon that is already shown.
 */
#include "client/tray/tray_icon.h"

#include "client/event_loop.h"
#include "client/images/images.h"
#include "client/offscreen_application.h"
#include "support/fast_clock.h"

#include <gtest/gtest.h>

namespace {

using namespace client;

class shown_tray_icon : public testing::Test {
protected:
    shown_tray_icon() { icon.InstallIcon("tip"); }

    QSystemTrayIcon& shown() const { return *icon.findChild<QSystemTrayIcon*>(); }
    // Returns the number of the picture that is shown.
    int picture() const {
        const QImage image = shown().icon().pixmap(22).toImage();
        // Both sides are drawn at 22 pixels and compared as images. 0 means that none of the
        // pictures 1 to 6 matches.
        for (int number = 1; number <= 6; ++number)
            if (load_icon("tray-" + std::to_string(number)).pixmap(22).toImage() == image) return number;
        return 0;
    }

    // Returns true as soon as this picture has been shown.
    bool shows(int number) const {
        // Holds on to a match, since the animation may have moved on when the condition is asked
        // again.
        bool was_shown = false;
        return run_until([&] { return was_shown |= picture() == number; });
    }

    const fast_clock fast_{50};
    const offscreen_application application_;
    tray_menu menu{[] { return menu_state(); }};
    CTrayIcon icon{menu};
};

TEST_F(shown_tray_icon, is_animated_while_the_engine_works) {
    EXPECT_EQ(picture(), 4);
    // The second round shows that the animation can start again, with picture 3. The run before
    // the last check of a round would reveal an animation that goes on after the engine has
    // finished.
    for (int start = 0; start < 2; ++start) {
        icon.SetTrayIconState(tray_picture::working);
        EXPECT_EQ(picture(), 3);
        icon.SetTrayIconState(tray_picture::working); // as each status does
        EXPECT_EQ(picture(), 3);
        EXPECT_TRUE(shows(2));
        EXPECT_TRUE(shows(3));
        icon.SetTrayIconState(tray_picture::synced);
        run_for(50);
        EXPECT_EQ(picture(), 1);
    }
}

TEST_F(shown_tray_icon, has_a_tip_of_at_most_127_characters) {
    icon.SetTrayTooltip("Norvek 1.0\r\nUp to date");
    EXPECT_EQ(shown().toolTip(), "Norvek 1.0\nUp to date");
    // The limit counts UTF-16 units: 126 and the 2 of this character make 128, and a cut at 127
    // would split the pair.
    icon.SetTrayTooltip(QString(126, 'a') + QStringLiteral("😀"));
    EXPECT_EQ(shown().toolTip(), QString(126, 'a')); // half of a character is none
    icon.SetTrayTooltip(QString(200, 'b'));
    EXPECT_EQ(shown().toolTip(), QString(127, 'b'));
}

TEST_F(shown_tray_icon, takes_one_click_or_two_in_quick_succession_as_a_double_click) {
    int count = 0;
    QObject::connect(&icon, &CTrayIcon::activated, [&] { ++count; });
    // Returns the count after the signal has been handled. A Trigger 100 ticks after another is
    // taken as its second half, while one at 2000 is a new click. The Context at 4000 neither
    // counts nor holds back the Trigger at the same tick.
    const auto click = [&](std::uint64_t time, QSystemTrayIcon::ActivationReason reason) {
        platform::set_tick64(10'000'000 + time);
        Q_EMIT shown().activated(reason);
        return count;
    };
    EXPECT_EQ(click(0, QSystemTrayIcon::Trigger), 1);
    EXPECT_EQ(click(100, QSystemTrayIcon::DoubleClick), 1);
    EXPECT_EQ(click(2000, QSystemTrayIcon::Trigger), 2);
    EXPECT_EQ(click(2100, QSystemTrayIcon::Trigger), 2);
    EXPECT_EQ(click(4000, QSystemTrayIcon::Context), 2);
    EXPECT_EQ(click(4000, QSystemTrayIcon::Trigger), 3);
}

} // namespace
