/*
 * Checks when status_notifier_watcher announces a tray, on a private bus where icon_list plays the
 * desktop's part. The watcher asks the list whether something shows its icons; the list counts
 * these questions and answers from has_host_. Answers and signals travel through the event loop,
 * so the tests wait for them before they look at the counts.
 */
#include "client/tray/status_notifier.h"

#include "client/event_loop.h"
#include "client/private_bus.h"

#include <QCoreApplication>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <gtest/gtest.h>

// Qt leaks a message that arrives while it closes the connection.
extern "C" [[gnu::visibility("default")]] const char* __lsan_default_suppressions() {
    // LeakSanitizer finds this function by its name, hence the C linkage and the default
    // visibility.
    return "leak:libdbus";
}

namespace {

using namespace client;

const QString name = "org.kde.StatusNotifierWatcher", path = "/StatusNotifierWatcher";

// The desktop's list of icons, which may have a tray that shows them.
class icon_list : public QDBusVirtualObject {
public:
    icon_list(const private_bus& bus, bool has_host) : connection_(bus, "list"), has_host_(has_host) {
        // The object comes before the name: as soon as the name is on the bus, a client may ask.
        connection_->registerVirtualObject(path, this);
        connection_->registerService(name);
    }

    void add_host() {
        has_host_ = true;
        connection_->send(QDBusMessage::createSignal(path, name, "StatusNotifierHostRegistered"));
    }

    int questions = 0;

private:
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& call, const QDBusConnection& bus) override {
        ++questions;
        // The value of a property is sent as a variant, hence the QDBusVariant. The reply is the
        // same whatever the message asks.
        return bus.send(call.createReply(QVariant::fromValue(QDBusVariant(has_host_))));
    }

    private_bus::connection connection_;
    bool has_host_;
};

class waiting_for_a_tray : public testing::Test {
protected:
    void watch() {
        watcher_ = std::make_unique<status_notifier_watcher>(*connection_);
        // Connected after the watcher's constructor, so a signal raised in there would be missed.
        // It has to come later, from the event loop.
        QObject::connect(watcher_.get(), &status_notifier_watcher::appeared, [this] { ++count; });
    }

    int count = 0;

private:
    // QCoreApplication keeps a reference to the count and uses the arguments as long as it lives,
    // so these members stand before it and outlive it.
    int argument_count_ = 1;
    char program_[7] = "Norvek";
    char* arguments_[2] = {program_, nullptr};
    const QCoreApplication application_{argument_count_, arguments_};

protected:
    const private_bus bus;

private:
    private_bus::connection connection_{bus, "client"};
    std::unique_ptr<status_notifier_watcher> watcher_;
};

TEST_F(waiting_for_a_tray, finds_one_that_is_there) {
    const icon_list list(bus, true);
    watch();
    EXPECT_TRUE(run_until([&] { return count == 1; }));
}

TEST_F(waiting_for_a_tray, lasts_until_icons_are_shown) {
    watch();
    icon_list list(bus, false);
    ASSERT_TRUE(run_until([&] { return list.questions > 0; }));
    EXPECT_EQ(count, 0);
    list.add_host();
    list.add_host();
    // One question when the list appeared and one for each of the two signals make 3, yet the tray
    // is announced once. The run that follows gives a second announcement time to arrive.
    ASSERT_TRUE(run_until([&] { return list.questions == 3 && count > 0; }));
    run_for(20);
    EXPECT_EQ(count, 1);
}

TEST(waiting_for_a_tray_without_a_bus, does_nothing) {
    int argument_count = 1;
    char program[] = "Norvek";
    char* arguments[] = {program, nullptr};
    const QCoreApplication application(argument_count, arguments);
    // No connection of this name has been opened, so the watcher gets one that leads to no bus.
    const status_notifier_watcher watcher(QDBusConnection("none"));
    QObject::connect(&watcher, &status_notifier_watcher::appeared, [] { ADD_FAILURE(); });
    run_for(20);
}

} // namespace
