/*
 * Walks through the guide by pressing its buttons in an offscreen application: forward to the last
 * step, back to the first, and out of it through the question that closing raises. The fixture
 * keeps the wizard in a QPointer, which turns null once the window has deleted itself, and the
 * tests wait for that to see that it is closed. Clicks that can end in a deletion are queued for
 * the event loop, the others are made directly.
 */
#include "client/dialogs/guide/guide_wizard.h"

#include "client/dialogs/common/dialog_tools.h"
#include "client/event_loop.h"
#include "client/offscreen_application.h"
#include "client/text/locale.h"

#include <QPointer>
#include <gmock/gmock.h>

namespace {

using namespace client;
using testing::ElementsAre;

// The values are the object names of the buttons, by which button() finds them.
enum button_id { back = 1072, next = 1073, finish = 1074 };

class guide : public testing::Test {
protected:
    guide() {
        CLocaleModule::Instance().Load(0);
        wizard = new CGuideWizard(norvek);
        // An accepted close deletes the wizard, so it must be made with new and have no other
        // owner.
        wizard->setAttribute(Qt::WA_DeleteOnClose);
        open_window(*wizard);
    }
    // Deletes nothing if the wizard has already closed, since the pointer is null then.
    ~guide() override { delete wizard; }

    QPushButton* button(int id) const { return wizard->findChild<QPushButton*>(QString::number(id)); }
    std::vector<int> buttons() const {
        std::vector<int> shown;
        for (const int id : {back, next, finish})
            if (button(id)->isVisible()) shown.push_back(id);
        return shown;
    }
    int step() const { return wizard->findChild<QStackedWidget*>()->currentIndex() + 1; }
    // Returns true once a notice with this text is on the screen.
    static bool has_notice(std::uint32_t text) {
        // Searches the widgets of the whole application, so the notice need not be a child of the
        // wizard. It is recognized by its accessible name.
        return run_until([text] {
            return std::ranges::any_of(QApplication::allWidgets(), [text](const QWidget* part) {
                return part->isVisible() && part->accessibleName() == LoadLocaleString(text);
            });
        });
    }
    // Clicks from within the event loop, as users do, so that a closed window is deleted.
    static void click(QAbstractButton* button) { QTimer::singleShot(0, button, &QAbstractButton::click); }
    void answer(QMessageBox::StandardButton answer) const {
        wizard->close();
        // close() returns while the question is still open, which is why it can be looked up here
        // and answered afterwards.
        const QPointer question = wizard->findChild<QMessageBox*>();
        click(question->button(answer));
        EXPECT_TRUE(run_until([&] { return !question; }));
    }

private:
    const offscreen_application application_;

protected:
    client::program norvek;
    QPointer<CGuideWizard> wizard;
};

TEST_F(guide, leads_through_its_steps) {
    EXPECT_THAT(buttons(), ElementsAre(next));
    button(next)->click();
    EXPECT_TRUE(has_notice(319));
    // Covers steps 2 to 5. The click in the last round leads to step 6, which has neither of these
    // two buttons.
    for (int shown = 2; shown < 6; ++shown) {
        EXPECT_EQ(step(), shown);
        EXPECT_THAT(buttons(), ElementsAre(back, next));
        button(next)->click();
    }
    EXPECT_TRUE(has_notice(320));
    EXPECT_EQ(step(), 6);
    EXPECT_THAT(buttons(), ElementsAre(finish));
    click(button(finish));
    EXPECT_TRUE(run_until([&] { return !wizard; }));
}

TEST_F(guide, goes_back) {
    for (const int pressed : {next, next, back, back}) button(pressed)->click();
    EXPECT_EQ(step(), 1);
    EXPECT_THAT(buttons(), ElementsAre(next));
}

TEST_F(guide, asks_before_it_is_left) {
    button(next)->click();
    answer(QMessageBox::No);
    ASSERT_TRUE(wizard);
    EXPECT_EQ(step(), 2);
    answer(QMessageBox::Yes);
    EXPECT_TRUE(run_until([&] { return !wizard; }));
}

} // namespace
