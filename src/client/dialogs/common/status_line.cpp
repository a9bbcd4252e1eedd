#include "client/dialogs/common/status_line.h"

#include "client/dialogs/common/colors.h"
#include "client/text/locale.h"

#include <QApplication>

namespace client {

status_line::status_line(QWidget* parent) : CSkinXStatic(parent) {
    setWordWrap(true);
}

void status_line::show_error(std::uint32_t text, std::initializer_list<QString> arguments) {
    SetTextColor(error_color(QApplication::palette()));
    setText(FormatLocaleString(text, arguments));
}

void status_line::show_progress(std::uint32_t text) {
    SetTextColor({});
    setText(LoadLocaleString(text));
}

} // namespace client
