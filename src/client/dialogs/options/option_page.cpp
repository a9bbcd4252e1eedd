#include "client/dialogs/options/option_page.h"

#include "client/dialogs/common/colors.h"
#include "client/dialogs/common/dialog_tools.h"

namespace client {

option_page::option_page() {
    apply_dialog_color(*this);
    setAutoFillBackground(!is_dark(palette())); // a dark page has the colour of its tab
}

void option_page::Apply() {
    is_modified_ = false;
    apply_values();
}

void option_page::on_change() {
    is_modified_ = true;
    Q_EMIT modified();
}

} // namespace client
