#pragma once

#include "support/environment.h"

#include <QApplication>

// Qt's application for one test, on a screen that only exists in memory.
class offscreen_application {
public:
    explicit offscreen_application(const char* scale = "1")
        : settings_({"QT_QPA_PLATFORM", "QT_SCALE_FACTOR"},
                    {{"QT_QPA_PLATFORM", "offscreen"}, {"QT_SCALE_FACTOR", scale}}) {
        // The platform reports each call that it ignores, such as raise().
        static QtMessageHandler previous;
        previous = qInstallMessageHandler(
            [](QtMsgType type, const QMessageLogContext& context, const QString& text) {
                if (!text.startsWith("This plugin does not support") && !text.contains("systemTray"))
                    previous(type, context, text);
            });
    }
    ~offscreen_application() {
        // As at the end of a program's event loop, objects go that were to be deleted later.
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
        qInstallMessageHandler(nullptr);
    }

private:
    const environment settings_;
    int argument_count_ = 1;
    char name_[7] = "Norvek";
    char* arguments_[2] = {name_, nullptr};
    const QApplication application_{argument_count_, arguments_};
};
