#include "companions/screensaver/show.h"

#include "client/offscreen_application.h"
#include "companions/screensaver/gif_control.h"
#include "companions/screensaver/main_dlg.h"
#include "companions/screensaver/movie/gif.h"
#include "support/scratch_folder.h"

#include <QKeyEvent>
#include <QMovie>
#include <functional>
#include <gmock/gmock.h>
#include <random>

namespace {

namespace fs = std::filesystem;
using glimsave::CMainDlg;

// Calls the function once an event loop runs.
void call_later(QObject& context, const std::function<void()>& function) {
    QMetaObject::invokeMethod(&context, function, Qt::QueuedConnection);
}

void send_key(QWidget& window, QEvent::Type type, int key) {
    QKeyEvent event(type, key, Qt::NoModifier);
    QApplication::sendEvent(&window, &event);
}

void click(QWidget& window) {
    const QPointF place(window.rect().center());
    QMouseEvent press(QEvent::MouseButtonPress, place, window.mapToGlobal(place), Qt::LeftButton,
                      Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(window.childAt(place.toPoint()), &press);
}

class recording_control final : public glimsave::movie_control {
public:
    void set_menu(bool shown) override { menu = shown; }
    void set_scale_mode(glimsave::scale_mode mode) override { scale = mode; }
    void set_movie(const QString& path) override { movie = path; }

    bool menu = true;
    glimsave::scale_mode scale{};
    QString movie;
};

TEST(show_window, closes_with_a_code_and_a_reason) {
    const offscreen_application application;
    const auto call = [](const char* request) {
        return [=](CMainDlg&, recording_control& control) { control.flash_call(request); };
    };
    const auto key = [](QEvent::Type type, int key) {
        return [=](CMainDlg& window, recording_control&) { send_key(window, type, key); };
    };
    const struct {
        std::function<void(CMainDlg&, recording_control&)> action;
        int exit_code;
        std::string reason;
    } cases[] = {
        {key(QEvent::KeyPress, Qt::Key_Space), 2, "keyboardquit"},
        {key(QEvent::KeyPress, Qt::Key_Tab), 2, "keyboardquit"},
        {key(QEvent::KeyRelease, Qt::Key_Shift), 2, "keyboardquit"},
        {key(QEvent::KeyPress, Qt::Key_Return), 1, "keyboardquit"},
        {[](CMainDlg& window, auto&) { window.close(); }, 2, "keyboardquit"},
        {[](CMainDlg& window, auto&) {
             QEvent deactivation(QEvent::WindowDeactivate);
             QApplication::sendEvent(&window, &deactivation);
         },
         2, "keyboardquit"},
        {call("<string>help</string><string>close</string>"), 0, "close"},
        {call("<string>help</string>"), 0, "help"},
        {call("<string>detail</string>"), 0, "detail"},
        {call("<string>other</string>"), 0, "other"},
        {call("<string>Help</string>"), 0, "keyboardquit"},
    };
    for (const auto& [action, exit_code, reason] : cases) {
        auto owned = std::make_unique<recording_control>();
        recording_control& control = *owned;
        CMainDlg window(std::move(owned), "/movie");
        EXPECT_FALSE(control.menu);
        EXPECT_EQ(control.scale, glimsave::scale_mode::exact_fit);
        EXPECT_EQ(control.movie, "/movie");

        call_later(window, [&] {
            EXPECT_EQ(control.size(), QGuiApplication::primaryScreen()->size());
            action(window, control);
            control.flash_call("<string>detail</string>"); // too late
        });
        EXPECT_EQ(window.exec(), exit_code);
        EXPECT_EQ(window.close_reason(), reason);
    }
}

// Returns the content of a movie whose frames are the pixels.
std::string make_movie(QSize size, const std::vector<std::vector<std::uint8_t>>& frames) {
    std::array<gif_color, 256> greys{};
    for (int i = 0; i < 256; ++i) greys[std::size_t(i)] = {std::uint8_t(i), std::uint8_t(i), std::uint8_t(i)};
    gif movie(std::uint16_t(size.width()), std::uint16_t(size.height()), greys);
    for (const auto& frame : frames) movie.add_frame(frame, 1);
    return movie.finish();
}

TEST(show, plays_the_movie_from_a_file_until_a_click) {
    const environment settings({"QT_QPA_PLATFORM", "http_proxy"}, {{"QT_QPA_PLATFORM", "offscreen"}});
    const fs::path movie_file = fs::read_symlink("/proc/self/exe").parent_path() / "lorendal.tmp";
    const std::string movie = make_movie({2, 2}, {{200, 200, 200, 200}});
    QObject user;
    call_later(user, [&] {
        EXPECT_EQ(content_on_disk(movie_file), movie);
        QWidget& window = *QApplication::activeModalWidget();
        const QImage picture = window.grab().toImage();
        EXPECT_EQ(picture.pixelColor(0, 0), QColor(200, 200, 200));
        EXPECT_EQ(picture.pixelColor(window.width() - 1, window.height() - 1), QColor(200, 200, 200));
        click(window);
    });
    char name[] = "Glimsave";
    char* arguments[] = {name, nullptr};
    const glimsave::show_end end = glimsave::run_show(1, arguments, movie);
    EXPECT_EQ(end.exit_code, 0);
    EXPECT_EQ(end.reason, "close");
    EXPECT_FALSE(fs::exists(movie_file));
}

TEST(gif, keeps_every_pixel) {
    const offscreen_application application;
    const QSize size(211, 97);
    std::mt19937 random(1);
    std::vector<std::vector<std::uint8_t>> frames;
    for (const unsigned colors : {1u, 2u, 256u}) {
        auto& frame = frames.emplace_back(std::size_t(size.width() * size.height()));
        for (std::uint8_t& pixel : frame) pixel = std::uint8_t(random() % colors);
    }
    const scratch_folder folder;
    folder.write("movie", make_movie(size, frames));
    QMovie movie(QString::fromStdString(folder.native() / "movie"));
    for (int i = 0; i < 3; ++i) {
        ASSERT_TRUE(movie.jumpToFrame(i));
        const QImage picture = movie.currentImage().convertToFormat(QImage::Format_Grayscale8);
        for (int y = 0; y < size.height(); ++y)
            EXPECT_TRUE(std::equal(picture.scanLine(y), picture.scanLine(y) + size.width(),
                                   frames[std::size_t(i)].data() + y * size.width()))
                << i << ' ' << y;
    }
}

} // namespace
