// A Qt plugin with which tests use the windows of a running Norvek. Qt loads it into the program that users
// run, also into one that has started itself again.
//
// It writes the line "started", and then answers each line that it reads by one. Fields are separated by
// tabs:
//
//   click NAME         clicks a button, or chooses a tab or an item of a menu
//   enter NAME TEXT    replaces the text of a field, or chooses from a list what begins so
//   windows            answers with all that can be read now
//
// Controls are known by their ids or what stands on them. What the user could not use now is answered by
// "no". Whenever a notice appears or changes, a line "notice TEXT" comes of itself.

#include <QAbstractButton>
#include <QAction>
#include <QApplication>
#include <QGenericPlugin>
#include <QKeyEvent>
#include <QLineEdit>
#include <QSocketNotifier>
#include <QTabBar>
#include <iostream>
#include <unistd.h>

namespace {

// Returns the question that has to be answered first, or else all windows.
QWidgetList usable_windows() {
    if (QWidget* const question = QApplication::activeModalWidget()) return {question};
    return QApplication::topLevelWidgets();
}

QString words_of(const QWidget& control) {
    const char* const words =
        qobject_cast<const QLineEdit*>(&control) ? "displayText" : "text"; // no password
    const QString text = control.property(words).toString().remove('&');
    return text.isEmpty() ? control.accessibleName() : text;
}

template <class Control>
Control* find(const QString& name) {
    for (const QWidget* const window : usable_windows())
        for (auto* const control : window->findChildren<Control*>())
            if (control->isVisible() && control->isEnabled() &&
                (control->objectName() == name || words_of(*control) == name))
                return control;
    return nullptr;
}

bool choose_item(const QString& name) {
    for (const QWidget* const window : usable_windows())
        for (QAction* const item : window->actions())
            if (window->isVisible() && item->isEnabled() && item->data().toString() == name)
                return item->trigger(), true;
    return false;
}

bool choose_tab(const QString& name) {
    for (const QWidget* const window : usable_windows())
        for (auto* const tabs : window->findChildren<QTabBar*>())
            for (int i = 0; i < tabs->count(); ++i)
                if (tabs->isVisible() && tabs->tabText(i).remove('&') == name)
                    return tabs->setCurrentIndex(i), true;
    return false;
}

bool click(const QString& name) {
    auto* const button = find<QAbstractButton>(name);
    if (!button) return choose_item(name) || choose_tab(name);
    button->click();
    return true;
}

bool enter(const QString& name, const QString& text) {
    auto* const field = find<QWidget>(name);
    if (!field) return false;
    field->setFocus();
    if (field->metaObject()->indexOfMethod("selectAll()") >= 0) QMetaObject::invokeMethod(field, "selectAll");
    for (const QChar each : text) {
        QKeyEvent press(QEvent::KeyPress, 0, Qt::NoModifier, each);
        QApplication::sendEvent(field, &press);
    }
    return true;
}

QString read_window(const QWidget& window) {
    QStringList texts{window.windowTitle()};
    for (const QWidget* const control : window.findChildren<QWidget*>())
        if (control->isVisible()) texts << words_of(*control);
    for (const QAction* const item : window.actions()) texts << item->text();
    texts.removeAll("");
    return texts.join(" | ").simplified();
}

QString read_windows() {
    QStringList texts;
    for (const QWidget* const window : QApplication::topLevelWidgets())
        if (window->isVisible()) texts << window->metaObject()->className() + (": " + read_window(*window));
    return texts.join(" || ");
}

QString answer(const QStringList& command) {
    if (command[0] == "windows") return read_windows();
    const bool is_done = command[0] == "click" ? click(command[1]) : enter(command[1], command[2]);
    return is_done ? "done" : "no";
}

class remote_control : public QObject {
public:
    remote_control() {
        connect(&input_, &QSocketNotifier::activated, this, &remote_control::read_commands);
        qApp->installEventFilter(this);
        say("started");
    }

private:
    static void say(const QString& line) { std::cout << line.toStdString() << std::endl; }

    void read_commands() {
        char bytes[4096];
        const ssize_t size = read(STDIN_FILENO, bytes, sizeof bytes);
        if (size <= 0) return input_.setEnabled(false);
        unread_.append(bytes, size);
        for (qsizetype end; (end = unread_.indexOf('\n')) >= 0; unread_.remove(0, end + 1))
            say("answer\t" + answer(QString::fromUtf8(unread_.first(end)).split('\t')));
    }

    bool eventFilter(QObject* object, QEvent* event) override {
        const auto* const widget = event->type() == QEvent::Paint ? qobject_cast<QWidget*>(object) : nullptr;
        if (!widget || widget->window()->windowType() != Qt::ToolTip) return false;
        const QString notice = read_window(*widget->window());
        if (notice != notice_) say("notice\t" + notice);
        notice_ = notice;
        return false;
    }

    QSocketNotifier input_{STDIN_FILENO, QSocketNotifier::Read};
    QByteArray unread_;
    QString notice_; // the last one
};

class remote_control_plugin : public QGenericPlugin {
    Q_OBJECT
    Q_PLUGIN_METADATA(IID QGenericPluginFactoryInterface_iid FILE "remote_control.json")

public:
    QObject* create(const QString&, const QString&) override { return new remote_control; }
};

} // namespace

#include "remote_control.moc"
