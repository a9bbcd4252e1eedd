// A program that only shows a dialog with a line of text, for bench/dialogs.py to compare Norvek with.

#include <QApplication>
#include <QDialog>
#include <QLabel>
#include <QVBoxLayout>

int main(int count, char** arguments) {
    const QApplication application(count, arguments);
    QDialog dialog;
    QVBoxLayout layout(&dialog);
    QLabel text("This program is empty.");
    layout.addWidget(&text);
    dialog.show();
    return QApplication::exec();
}
