// What the program's dialogs have in common.
#pragma once

#include "client/program.h"

#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QVBoxLayout>
#include <functional>

namespace client {

// Names a control by its number, by which tests and tools find it.
template <class Control>
Control* with_id(Control* control, int id) {
    control->setObjectName(QString::number(id));
    return control;
}

// Returns a label whose mnemonic moves the focus to the control, and which also names it for screen readers.
QLabel* make_label(std::uint32_t text, QWidget* control);

// Returns the window's outermost layout, with room around and between its parts.
QVBoxLayout* make_window_layout(QWidget& window);

// Shows a window in front of the others, with the program's icon and an entry of its own in the task bar.
// Unless it was resized or moved before, it has the size of its contents and is in the middle of the screen.
void open_window(QWidget& window);
// Shows a window that is open already, also a minimized one, in front of the others.
void bring_to_front(QWidget& window);

// Asks a question about a window and runs `on_yes` if the answer is Yes; the default is No. The call returns
// at once. Only that window waits for the answer, and takes the question with it when it closes.
void ask(QWidget& window, const QString& text, std::function<void()> on_yes,
         QMessageBox::Icon icon = QMessageBox::Warning);

// Forgets the log-in, so that the next start asks for another. If that fails, says so and returns false.
bool forget_login(QWidget& window, program& owner);

// Ask the main window to end the program in order, as if the user had chosen that in the menu.
void end_program_now(program& owner);
void restart_program_now(program& owner);

// Returns the Linux path that is proposed for a new sync folder in this one, which also is a Linux path. Its
// name is "Norvek", unless that leads to what cannot be synced, such as the program's own checkout.
QString new_sync_folder_in(const QString& place);
// Returns the sync folder that a new user gets, unless another is chosen.
QString proposed_sync_folder();
// Keeps the text of a field readable while it is disabled.
void keep_readable(QLineEdit& field);

// Gives a dialog its near-white background on a light palette. A dark one stays as the desktop has it.
void apply_dialog_color(QWidget& dialog);

} // namespace client
