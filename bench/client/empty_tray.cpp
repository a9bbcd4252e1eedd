// A tray program that does nothing, for bench/tray_program.py to compare Norvek with.

#include <QApplication>
#include <QSystemTrayIcon>

int main(int count, char** arguments) {
    const QApplication application(count, arguments);
    QPixmap picture(24, 24);
    picture.fill(Qt::darkGreen);
    QSystemTrayIcon icon{QIcon(picture)};
    icon.show();
    return QApplication::exec();
}
