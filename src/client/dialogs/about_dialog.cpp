#include "client/dialogs/about_dialog.h"

#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/common/option_banner.h"
#include "client/text/conversions.h"
#include "client/text/locale.h"
#include "plugin_support/machine/product_key.h"

#include <QDialogButtonBox>
#include <QPushButton>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t { version = 305, purpose = 306, more_purpose = 307, about = 408 };
} // namespace text_id

} // namespace

CAboutDlg::CAboutDlg() {
    apply_dialog_color(*this);
    setWindowTitle(LoadLocaleString(text_id::about));
    auto* const banner = with_id(new COptionBanner, 1062);
    banner->SetImage("about.png", 400, 100);
    auto* const buttons = new QDialogButtonBox(QDialogButtonBox::Ok);
    with_id(buttons->button(QDialogButtonBox::Ok), 1);
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);

    const std::pair<int, QString> lines[] = {
        {1059, LoadLocaleString(text_id::version) + to_qstring(plugin_support::product_version())},
        {1060, LoadLocaleString(text_id::purpose)},
        {1063, LoadLocaleString(text_id::more_purpose)},
    };
    auto* const texts = new QVBoxLayout;
    for (const auto& [id, text] : lines) {
        auto* const line = with_id(new QLabel(text), id);
        line->setWordWrap(true);
        texts->addWidget(line);
    }
    QVBoxLayout* const layout = make_window_layout(*this);
    layout->addWidget(banner, 0, Qt::AlignHCenter);
    layout->addLayout(texts);
    layout->addWidget(buttons);
}

} // namespace client
