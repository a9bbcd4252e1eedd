/*
 * Tests the window that lists the transfers of the engine. The tests change the engine's list, let
 * the event loop run until the view has caught up, and read the rows back through the view's
 * model. They cover sorting, the selection and scroll position during updates, the widths of the
 * columns and the place that the window stores when it is destroyed and takes up when it is
 * opened.
 */
#include "client/dialogs/transfers/file_trans_detail_dialog.h"

#include "client/dialogs/common/dialog_tools.h"
#include "client/event_loop.h"
#include "client/offscreen_application.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "client/window/account_engine.h"
#include "support/fast_clock.h"

#include <QHeaderView>
#include <QMouseEvent>
#include <QScrollBar>
#include <gmock/gmock.h>

namespace {

using namespace client;
using testing::ElementsAre;
using testing::IsEmpty;

using texts = std::vector<std::string>;

class transfers : public testing::Test {
protected:
    transfers() {
        CLocaleModule::Instance().Load(0);
        norvek.service.use(engine);
    }

    void open() {
        dialog = std::make_unique<CFileTransDetailDlg>(norvek);
        open_window(*dialog);
        // Belongs to the dialog, so the pointer is valid only until the dialog is replaced or
        // reset.
        list = dialog->findChild<QTreeView*>("1029");
    }
    void add(const std::string& file, transfer_item item) const {
        // The path is the key, so adding a file a second time replaces its state and makes no
        // second row.
        engine->transfers[platform::to_utf16("C:\\Norvek\\" + file)] = item;
    }
    // Returns what a column shows, from the top down.
    texts shown(int column) const {
        texts found;
        for (int row = 0; row < list->model()->rowCount(); ++row)
            found.push_back(list->model()->index(row, column).data().toString().toStdString());
        return found;
    }
    // Returns the names of the files without their folder.
    texts files() const {
        texts found = shown(transfer_model::name_column);
        // Without a slash rfind() returns npos, and npos + 1 wraps around to 0, so the name stays
        // whole.
        for (std::string& path : found) path.erase(0, path.rfind('/') + 1);
        return found;
    }
    // Returns the window's place, with its frame, and its size without it.
    QRect place() const { return {dialog->pos(), dialog->size()}; }
    void click_title(int column) const {
        QWidget* const header = list->header()->viewport();
        // Stays 20 pixels inside the column, away from its edge, where a press would start to
        // resize it.
        const QPointF place(list->header()->sectionViewportPosition(column) + 20, header->height() / 2);
        for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            QMouseEvent event(type, place, header->mapToGlobal(place), Qt::LeftButton, Qt::LeftButton, {});
            QCoreApplication::sendEvent(header, &event);
        }
    }

private:
    const fast_clock clock_{100};
    const offscreen_application application_;

protected:
    const com_ptr<account_engine> engine = platform::make_object<account_engine>();
    client::program norvek;
    std::unique_ptr<CFileTransDetailDlg> dialog;
    QTreeView* list = nullptr;
};

TEST_F(transfers, follow_the_engine_while_the_window_is_visible) {
    add("<b>a&b", {transfer_kind::downloading, {}, 2000, 800, 5000});
    open();
    EXPECT_THAT(shown(transfer_model::name_column),
                ElementsAre(shown_path("C:\\Norvek").toStdString() + "/<b>a&b"));
    EXPECT_THAT(shown(transfer_model::progress_column), ElementsAre("40%"));

    // Same file as before, now complete. Both files are done with the transfer itself, so the
    // progress gets a note in brackets: 4 of 10 bytes give 40%, 2000 of 2000 give 100%.
    add("<b>a&b", {transfer_kind::downloaded, {}, 2000, 2000, 0});
    add("new", {transfer_kind::uploaded, {}, 10, 4, 0});
    const std::string finishing = '(' + LoadLocaleString(237).toStdString() + ')';
    EXPECT_TRUE(run_until([&] { return files() == texts{"new", "<b>a&b"}; }));
    EXPECT_TRUE(run_until([&] {
        return shown(transfer_model::progress_column) == texts{"40%" + finishing, "100%" + finishing};
    }));

    dialog->hide();
    engine->transfers.clear();
    // Gives a hidden window time to update, which it must not do: it keeps its 2 rows although the
    // engine has none.
    run_for(100);
    EXPECT_EQ(files().size(), 2);
    dialog->show();
    // There is no waiting here, so showing the window must refresh the list at once.
    EXPECT_THAT(files(), IsEmpty());
}

TEST_F(transfers, are_sorted_by_each_column) {
    // The values are close enough to tell sorting by number from sorting by the text shown: 999
    // and 1000 bytes, or speeds of 1'023'999 and 1'024'000.
    add("a", {transfer_kind::waiting_to_download, {}, 999, 0, 1});
    add("B", {transfer_kind::uploading, {}, 1000, 900, 1'024'000}); // shown as 0 KB and 0 MB/s
    add("c", {transfer_kind::downloading, {}, 2'000'000'000, 200'000'000, 1'023'999});
    add("d", {transfer_kind::waiting_to_upload, {}, 1'100'000, 22'000, 0});
    open();
    EXPECT_THAT(files(), ElementsAre("B", "c", "d", "a"));
    // Gives the order after the first click, which puts the largest numbers first but the names
    // from the top of the alphabet. Capitals come before small letters, so "B" precedes "a".
    const std::pair<int, texts> cases[] = {
        {transfer_model::name_column, {"B", "a", "c", "d"}},
        {transfer_model::size_column, {"c", "d", "B", "a"}},
        {transfer_model::progress_column, {"B", "c", "d", "a"}},
        {transfer_model::speed_column, {"B", "c", "a", "d"}},
        {transfer_model::state_column, {"B", "c", "d", "a"}},
    };
    // Takes a copy, since the order is reversed for the second click.
    for (auto [column, order] : cases) {
        click_title(column);
        EXPECT_EQ(files(), order) << column;
        click_title(column);
        std::ranges::reverse(order);
        EXPECT_EQ(files(), order) << column;
    }
}

TEST_F(transfers, keep_the_users_place_in_the_list) {
    // Names from 100 to 149 have the same length, so their order as text is that of their numbers.
    const auto name = [](int file) { return std::to_string(100 + file); };
    for (int file = 0; file < 50; ++file) add(name(file), {transfer_kind::waiting_to_upload, {}, 1, 0, 0});
    open();
    click_title(transfer_model::name_column);
    list->setCurrentIndex(list->model()->index(2, 0));
    list->verticalScrollBar()->setValue(20);
    // Removes a file above the selected one, which moves from row 2 to row 1. The selection must
    // follow the file and not stay with the row.
    engine->transfers.erase(engine->transfers.begin());
    for (int file = 10; file < 50; ++file) add(name(file), {transfer_kind::uploading, {}, 1, 0, 0});
    EXPECT_TRUE(run_until([&] { return files().size() == 49; }));
    EXPECT_EQ(list->verticalScrollBar()->value(), 20);
    EXPECT_EQ(list->selectionModel()->selectedRows(), QModelIndexList{list->model()->index(1, 0)});

    // The selected file is among these five. The selection must vanish with it and not pass to a
    // neighbor, while 49 - 5 = 44 rows remain.
    engine->transfers.erase(engine->transfers.begin(), std::next(engine->transfers.begin(), 5));
    EXPECT_TRUE(run_until([&] { return files().size() == 44; }));
    EXPECT_EQ(list->verticalScrollBar()->value(), 20);
    EXPECT_THAT(list->selectionModel()->selectedRows(), IsEmpty());
}

TEST_F(transfers, share_the_width_of_the_window) {
    open();
    dialog->resize(1350, 500);
    for (const int column : {transfer_model::state_column, transfer_model::size_column,
                             transfer_model::progress_column, transfer_model::speed_column})
        EXPECT_EQ(list->columnWidth(column), 200);
    // The name takes what the four other columns leave: 1350 - 4 * 200 = 550.
    EXPECT_EQ(list->columnWidth(transfer_model::name_column), 550);
}

TEST_F(transfers, open_where_they_were) {
    open();
    const QRect in_the_middle = place();
    const QSize size(1000, 500);
    const struct {
        // Holds x, y, width and height. Texts that are not four numbers open the window in its
        // usual place, while a negative x is kept, as on a screen to the left.
        const char* stored;
        QRect expected;
    } cases[] = {
        {"", in_the_middle},
        {"minshow", in_the_middle},
        {"1,2,3", in_the_middle},
        {"20,30,1000,500", {QPoint(20, 30), size}},
        {"-200,30,1000,500", {QPoint(-200, 30), size}},
    };
    for (const auto& [stored, expected] : cases) {
        norvek.settings.FileTransDetailDlgPos = stored;
        dialog = nullptr;
        // Destroying the dialog has just stored its own place over the setting, so the value must
        // be written after that.
        norvek.settings.FileTransDetailDlgPos = stored;
        open();
        EXPECT_EQ(place(), expected) << stored;
    }
    dialog = nullptr;
    EXPECT_EQ(norvek.settings.FileTransDetailDlgPos, "-200,30,1000,500");

    norvek.settings.FileTransDetailDlgPos = "9000,30,1000,5000"; // on a large screen that is gone
    open();
    EXPECT_TRUE(dialog->screen()->geometry().intersects(dialog->geometry()));
    // The stored height of 5000 is cut down to what the screen has available.
    EXPECT_EQ(dialog->height(), dialog->screen()->availableSize().height());

    dialog->showMaximized();
    dialog = nullptr;
    EXPECT_EQ(norvek.settings.FileTransDetailDlgPos, "maxshow");
    open();
    // The window may become maximized only while the event loop runs, so the test waits for it.
    EXPECT_TRUE(run_until([&] { return dialog->isMaximized(); }));
}

TEST_F(transfers, are_empty_without_an_engine) {
    norvek.service.use(nullptr);
    open();
    EXPECT_THAT(files(), IsEmpty());
}

} // namespace
