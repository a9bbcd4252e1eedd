/*
 * Checks on a real X server when the active window counts as full screen, and that a notice which
 * stays is held back as long as it does. The test sets the properties that a window manager would
 * set: _NET_ACTIVE_WINDOW on the root window and _NET_WM_STATE on the others. The first test asks
 * over the connection that made the changes, the second through a Qt application with a connection
 * of its own.
 */
#include "client/notice/full_screen.h"

#include "client/event_loop.h"
#include "client/notice/taskbar_notify.h"
#include "support/environment.h"
#include "support/fast_clock.h"
#include "support/running_program.h"

#include <QApplication>
#include <QWidget>
#include <array>
#include <gtest/gtest.h>
#include <xcb/xcb.h>

namespace {

// An X server without a window manager, whose part the test plays.
class x_server {
public:
    x_server() {
        connection_ = xcb_connect(display_.c_str(), nullptr);
        root_ = xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root;
    }
    ~x_server() { xcb_disconnect(connection_); }

    const std::string& display() const { return display_; }
    xcb_connection_t* connection() const { return connection_; }
    xcb_window_t root() const { return root_; }

    // The window is not mapped, as only its properties matter here. The zeros for depth and visual
    // take both over from the root window.
    xcb_window_t create_window() {
        const xcb_window_t window = xcb_generate_id(connection_);
        xcb_create_window(connection_, 0, window, root_, 0, 0, 9, 9, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, 0, 0,
                          nullptr);
        return window;
    }
    // Creates the atom if the server does not know it yet, and waits for the answer. The reply is
    // allocated by xcb and has to be freed here.
    xcb_atom_t atom(std::string_view name) {
        const auto request =
            xcb_intern_atom(connection_, false, static_cast<std::uint16_t>(name.size()), name.data());
        auto* const reply = xcb_intern_atom_reply(connection_, request, nullptr);
        const xcb_atom_t atom = reply->atom;
        std::free(reply);
        return atom;
    }
    template <std::size_t Count>
    void set(xcb_window_t window, std::string_view property, xcb_atom_t type,
             const std::array<std::uint32_t, Count>& values) {
        // 32 is the size of one element in bits, and Count is a number of elements, not of bytes.
        xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, window, atom(property), type, 32, Count,
                            values.data());
    }

private:
    // The order of these members matters. With -displayfd 1, Xvfb chooses a free display and
    // prints its number when it is ready; display_ is made from that line, for example ":1" from
    // "1", and the constructor's body then connects to it.
    running_program program_{"Xvfb -displayfd 1 -nolisten tcp 2>/dev/null"};
    const std::string display_ = ":" + std::to_string(std::stoi(program_.find_line("")));
    xcb_connection_t* connection_;
    xcb_window_t root_;
};

TEST(full_screen, is_a_state_of_the_active_window) {
    x_server server;
    // A server handles the requests of one connection in order, so the changes need no flush
    // before this question.
    const auto is_full_screen = [&] { return client::is_active_window_full_screen(server.connection()); };
    EXPECT_FALSE(is_full_screen());

    const xcb_window_t film = server.create_window(), editor = server.create_window();
    const xcb_atom_t above = server.atom("_NET_WM_STATE_ABOVE");
    const xcb_atom_t full_screen = server.atom("_NET_WM_STATE_FULLSCREEN");
    // The state is a list. Full screen stands second here, so looking at the first entry would not
    // do.
    server.set<2>(film, "_NET_WM_STATE", XCB_ATOM_ATOM, {above, full_screen});
    server.set<1>(editor, "_NET_WM_STATE", XCB_ATOM_ATOM, {above});
    // The film is full screen, but no window is active yet.
    EXPECT_FALSE(is_full_screen());
    server.set<1>(server.root(), "_NET_ACTIVE_WINDOW", XCB_ATOM_WINDOW, {film});
    EXPECT_TRUE(is_full_screen());
    server.set<1>(server.root(), "_NET_ACTIVE_WINDOW", XCB_ATOM_WINDOW, {editor});
    EXPECT_FALSE(is_full_screen());

    server.set<1>(server.root(), "_NET_ACTIVE_WINDOW", XCB_ATOM_WINDOW, {film});
    // The root window still names the film, since no window manager corrects it. Asking a window
    // that is gone yields an error, which has to count as no.
    xcb_destroy_window(server.connection(), film);
    EXPECT_FALSE(is_full_screen());
}

// Nobody tells of a full disk a second time.
TEST(full_screen, delays_a_notice_that_stays) {
    const fast_clock clock(600);
    x_server server;
    const xcb_window_t film = server.create_window();
    server.set<1>(film, "_NET_WM_STATE", XCB_ATOM_ATOM, {server.atom("_NET_WM_STATE_FULLSCREEN")});
    server.set<1>(server.root(), "_NET_ACTIVE_WINDOW", XCB_ATOM_WINDOW, {film});
    // Qt asks over another connection, so the requests must first leave the buffer of this one.
    xcb_flush(server.connection());

    // Set before the QApplication, which chooses its platform and its display while it is
    // constructed.
    const environment settings({"DISPLAY", "QT_QPA_PLATFORM"},
                               {{"DISPLAY", server.display()}, {"QT_QPA_PLATFORM", "xcb"}});
    int argument_count = 1;
    char name[] = "Norvek";
    char* arguments[] = {name, nullptr};
    const QApplication application(argument_count, arguments);
    const auto windows = platform::make_object<client::SyncObserver>();
    client::taskbar_notices notices(*windows);
    notices.show_until_closed("a disk", "full", "1");
    notices.show_until_closed("another", "has room again", "2");
    // Closing by the cause also drops a notice that still waits. Only "full" may therefore appear
    // later.
    notices.close("another");
    EXPECT_TRUE(QApplication::topLevelWidgets().empty());

    // With the active window gone nothing is full screen any more, and the notice that waited may
    // come.
    xcb_destroy_window(server.connection(), film);
    xcb_flush(server.connection());
    EXPECT_TRUE(run_until([] { return !QApplication::topLevelWidgets().empty(); }));
    ASSERT_EQ(QApplication::topLevelWidgets().size(), 1);
    EXPECT_EQ(QApplication::topLevelWidgets().front()->windowTitle(), "full");
}

} // namespace
