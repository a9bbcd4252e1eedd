#include "client/notice/desktop_notification.h"

#include "client/event_loop.h"
#include "client/private_bus.h"
#include "client/shell/activation.h"

#include <QCoreApplication>
#include <QDBusMessage>
#include <QDBusVirtualObject>
#include <gmock/gmock.h>

namespace {

using namespace client;

const QString name = "org.freedesktop.Notifications", path = "/org/freedesktop/Notifications";

// The desktop's service. It has at most one notice, with the id 7.
class notification_service : public QDBusVirtualObject {
public:
    // The object is registered before the name, so that whoever finds the name on the bus can
    // already call it.
    explicit notification_service(const private_bus& bus) : connection_(bus, "service") {
        connection_->registerVirtualObject(path, this);
        connection_->registerService(name);
    }

    void signal(const char* member, const QVariantList& arguments) {
        QDBusMessage message = QDBusMessage::createSignal(path, name, member);
        message.setArguments(arguments);
        connection_->send(message);
    }

    std::vector<QVariantList> notices; // the arguments of each call of Notify
    std::vector<uint> closed;
    QStringList capabilities{"actions", "body", "body-markup"};
    // Lets Notify announce the end of notice 7 before it answers, as when the old notice runs out
    // while its replacement is on the way.
    bool ends_before_replaced = false;

private:
    QString introspect(const QString&) const override { return {}; }
    // Calls without a branch here get an empty reply too, so that no caller is left waiting for
    // one.
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
        QVariantList answer;
        if (call.member() == "GetCapabilities") answer << capabilities;
        if (call.member() == "Notify") {
            // Qt derives the signature from the types of the arguments: an int in the place of the
            // id would show as i instead of u.
            EXPECT_EQ(call.signature(), "susssasa{sv}i");
            notices.push_back(call.arguments());
            // Signal and reply leave on one connection and keep their order, so the client hears
            // of the end first.
            if (ends_before_replaced) signal("NotificationClosed", {7U, 1U});
            answer << 7U;
        }
        if (call.member() == "CloseNotification") closed.push_back(call.arguments().at(0).toUInt());
        return bus.send(call.createReply(answer));
    }

    private_bus::connection connection_;
};

class desktop_notices : public testing::Test {
protected:
    // No test deletes a notice that has ended: by then it has to see to its own deletion. One that
    // is still shown is deleted by the test.
    desktop_notification& open(int milliseconds) {
        auto* const shown = new desktop_notification(*connection_, milliseconds);
        shown->clicked = [this] { ++clicks; };
        shown->ended = [this] { ++ends; };
        return *shown;
    }
    bool run_until_notices(std::size_t count) {
        return run_until([&] { return service->notices.size() == count; });
    }
    // Returns an argument of the last notice.
    QVariant last(int argument) const { return service->notices.back().at(argument); }
    // Positions among the arguments of Notify: in susssasa{sv}i, 1 is the u, 3 and 4 are the last
    // two single strings, and 7 is the i at the end.
    static constexpr int replaced = 1, title = 3, body = 4, time = 7;

    int clicks = 0, ends = 0;

private:
    // Qt keeps referring to the count and the array, so they stand before the application and
    // outlive it. In the same way the bus outlives its connections.
    int argument_count_ = 1;
    char program_[7] = "Norvek";
    char* arguments_[2] = {program_, nullptr};
    const QCoreApplication application_{argument_count_, arguments_};
    const private_bus bus_;
    private_bus::connection connection_{bus_, "client"};

protected:
    // A pointer, so that a test can take the service off the bus. It is declared after bus_ and
    // therefore goes before it.
    std::unique_ptr<notification_service> service = std::make_unique<notification_service>(bus_);
};

// Three calls of SetTexts lead to two of Notify: the second text overtakes the first, and the
// third waits for the answer, as it needs the id 7 to replace the notice.
TEST_F(desktop_notices, replace_the_one_that_is_shown) {
    desktop_notification& shown = open(5000);
    shown.SetTexts("1", "R&D <b>");
    shown.SetTexts("2", "R&D <b>"); // before the service has been asked to show the first
    ASSERT_TRUE(run_until_notices(1));
    EXPECT_EQ(last(title), "2");
    EXPECT_EQ(last(body), "R&amp;D &lt;b&gt;");
    EXPECT_EQ(last(replaced), 0);

    // Without body-markup the body must arrive unescaped. This also shows that the capabilities
    // are asked for again with the next notice.
    service->capabilities = {"body"};
    shown.SetTexts("3", "R&D <b>"); // before the service has answered
    ASSERT_TRUE(run_until_notices(2));
    EXPECT_EQ(last(title), "3");
    EXPECT_EQ(last(body), "R&D <b>");
    EXPECT_EQ(last(replaced), 7);
    // A replacement gets the time that is left of the 5000. It must stay above 0, which would mean
    // a notice without an end.
    EXPECT_GT(last(time).toInt(), 0);
    EXPECT_LE(last(time).toInt(), 5000);

    delete &shown;
    EXPECT_TRUE(run_until([&] { return !service->closed.empty(); }));
}

// The end of the old notice and the answer for the new one carry the same id 7, so the id alone
// cannot tell which of them has ended.
TEST_F(desktop_notices, are_not_lost_when_the_one_that_they_replace_ends) {
    desktop_notification& shown = open(5000);
    shown.SetTexts("1", "");
    ASSERT_TRUE(run_until_notices(1));
    service->ends_before_replaced = true;
    shown.SetTexts("2", "");
    ASSERT_TRUE(run_until_notices(2));
    run_for(50);
    EXPECT_EQ(ends, 0);
    EXPECT_THAT(service->closed, testing::IsEmpty());
    delete &shown;
}

TEST_F(desktop_notices, are_clicked_and_closed) {
    // Signals reach every listener on the bus, so the id must decide. A click counts as clicked
    // and as ended, a closed notice as ended alone.
    const struct {
        const char* signal;
        QVariantList arguments;
        int clicks, ends;
    } cases[] = {
        {"ActionInvoked", {7U, "default"}, 1, 1},
        {"ActionInvoked", {8U, "default"}, 0, 0}, // another program's
        {"NotificationClosed", {7U, 1U}, 0, 1},
        {"NotificationClosed", {8U, 1U}, 0, 0},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.signal);
        clicks = ends = 0;
        service->notices.clear();
        desktop_notification& shown = open(notice::until_closed);
        shown.SetTexts("title", "body");
        ASSERT_TRUE(run_until_notices(1));
        EXPECT_EQ(last(time), 0); // no end
        // The call is recorded before its answer leaves. Until the answer is there, the client
        // cannot know that 7 is its notice.
        run_for(20);
        // The token comes ahead of the click. One for the id 8 must not be kept, which is why an
        // empty token is expected below.
        service->signal("ActivationToken", {c.arguments.front(), "click"});
        service->signal(c.signal, c.arguments);
        EXPECT_TRUE(run_until([&] { return ends == c.ends; }));
        // Where no end is expected, the wait above returns at once. This is the time in which a
        // wrong reaction would show.
        run_for(20);
        EXPECT_EQ(clicks, c.clicks);
        EXPECT_EQ(ends, c.ends);
        EXPECT_EQ(take_activation_token(), c.arguments.front() == 7U ? "click" : "");
        if (!ends) delete &shown;
    }
}

TEST_F(desktop_notices, end_when_nobody_shows_them) {
    open(5000).SetTexts("title", "body");
    ASSERT_TRUE(run_until_notices(1));
    // Closes the service's connection, and with it the name goes from the bus, without a
    // NotificationClosed. The second notice then finds no service from the start.
    service = nullptr;
    EXPECT_TRUE(run_until([&] { return ends == 1; }));
    open(5000).SetTexts("title", "body");
    EXPECT_TRUE(run_until([&] { return ends == 2; }));
}

} // namespace
