/*
 * Checks what reaches the desktop when the program opens an address or a folder, or selects a
 * file. A script named xdg-open comes first in PATH and reports its arguments, and an object on a
 * private bus plays the file manager. Calls that must do nothing come before one that must do
 * something, so a report they caused would be read first and fail the comparison.
 */
#include "client/event_loop.h"
#include "client/offscreen_application.h"
#include "client/private_bus.h"
#include "client/shell/activation.h"
#include "client/shell/shell_integration.h"
#include "client/shell/stand_in_program.h"

#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <gtest/gtest.h>

namespace client {
namespace {

TEST(opening, gives_the_browser_a_page_unchanged_and_nothing_else) {
    stand_in_program desktop("xdg-open");
    // The last of these has an accepted scheme but one slash instead of two, and is refused like
    // the others.
    for (const char* const url : {"", "/etc/passwd", "file:///etc/passwd", "javascript:alert(1)", "http:/a"})
        EXPECT_FALSE(OpenUrlInBrowser(url)) << url;
    // The space at the end, the quotes, $(id) and %s must arrive as one argument, character for
    // character, so nothing on the way may expand them.
    for (const char* const url : {"http://a/b?jump=task ", "HTTPS://a/'$(id)' \"%s\" & b"}) {
        EXPECT_TRUE(OpenUrlInBrowser(url));
        EXPECT_EQ(desktop.next_report(), "[" + std::string(url) + "]");
    }
}

TEST(opening, opens_folders_and_never_files) {
    stand_in_program desktop("xdg-open");
    const scratch_folder folder;
    folder.write("My files/run.desktop");
    open_folder(folder.path("My files\\run.desktop"));
    open_folder(folder.path("missing"));
    open_folder(folder.path("My files"));
    EXPECT_EQ(desktop.next_report(), "[" + folder.native().string() + "/My files]");
}

TEST(opening, lets_one_program_come_to_the_front_for_a_click) {
    stand_in_program desktop("xdg-open", "report \"$XDG_ACTIVATION_TOKEN\"");
    set_activation_token("click");
    // The token serves one start: the first call passes it on, the second finds it used up.
    for (const char* const token : {"[click]", "[]"}) {
        EXPECT_TRUE(OpenUrlInBrowser("http://a"));
        EXPECT_EQ(desktop.next_report(), token);
    }
}

// The file manager's service on the bus.
class file_manager : public QDBusVirtualObject {
public:
    explicit file_manager(const private_bus& bus) : connection_(bus, "file manager") {
        connection_->registerVirtualObject("/org/freedesktop/FileManager1", this);
        connection_->registerService("org.freedesktop.FileManager1");
    }

    QStringList shown, tokens;

private:
    QString introspect(const QString&) const override { return {}; }
    // ShowItems takes a list of URIs and a startup id, hence the signature "ass". The reply tells
    // the caller that the request was served.
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
        EXPECT_EQ(call.member(), "ShowItems");
        EXPECT_EQ(call.signature(), "ass");
        shown += call.arguments().value(0).toStringList();
        tokens += call.arguments().value(1).toString();
        return bus.send(call.createReply());
    }

    private_bus::connection connection_;
};

TEST(opening, selects_a_file_in_the_file_manager) {
    const offscreen_application application;
    const private_bus bus;
    private_bus::connection connection(bus, "opening");
    stand_in_program desktop("xdg-open", "report \"$1\" \"$XDG_ACTIVATION_TOKEN\"");
    const scratch_folder folder;
    folder.write("a b#.txt");
    {
        // The service lives as long as this block, because the loop further down needs a bus
        // without it.
        const file_manager manager(bus);
        open_and_select(folder.path("missing"), *connection);
        set_activation_token("click");
        // One token for two calls, so the second call has to send an empty startup id.
        for (int i = 0; i < 2; ++i) open_and_select(folder.path("a b#.txt"), *connection);
        EXPECT_TRUE(run_until([&] { return manager.shown.size() == 2; }));
        // A bare # would begin the fragment of a URI, so it has to be written as %23, and the
        // space as %20.
        const QString uri = QString::fromStdString("file://" + folder.native().string() + "/a%20b%23.txt");
        EXPECT_EQ(manager.shown, QStringList({uri, uri}));
        EXPECT_EQ(manager.tokens, QStringList({"click", ""}));
    }
    // No file manager can do that now.
    for (const QDBusConnection& bus : {*connection, QDBusConnection("none")}) {
        set_activation_token("click");
        open_and_select(folder.path("a b#.txt"), bus);
        EXPECT_TRUE(run_until([&] { return desktop.has_report(); }));
        EXPECT_EQ(desktop.next_report(), "[" + folder.native().string() + "][click]");
    }
}

} // namespace
} // namespace client
