#include "client/dialogs/options/option_dialog.h"

#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/options/common_page.h"
#include "client/dialogs/options/network_page.h"
#include "client/text/locale.h"

#include <QDialogButtonBox>
#include <QTabWidget>
#include <QVBoxLayout>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t { general = 238, network = 239, options = 490 };
} // namespace text_id

} // namespace

COptionDlg::COptionDlg(program& owner) : pages_{new CCommonDlg(owner), new CNetWorkSetDlg(owner)} {
    setWindowTitle(LoadLocaleString(text_id::options));
    auto* const tabs = with_id(new QTabWidget, 1030);
    tabs->addTab(pages_[0], LoadLocaleString(text_id::general));
    tabs->addTab(pages_[1], LoadLocaleString(text_id::network));

    auto* const buttons =
        new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel | QDialogButtonBox::Apply);
    with_id(buttons->button(QDialogButtonBox::Ok), 1);
    with_id(buttons->button(QDialogButtonBox::Cancel), 2);
    apply_ = with_id(buttons->button(QDialogButtonBox::Apply), 1005);
    apply_->setEnabled(false);

    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(tabs);
    layout->addWidget(buttons);

    for (const option_page* const page : pages_)
        connect(page, &option_page::modified, this, [this] { apply_->setEnabled(true); });
    connect(apply_, &QPushButton::clicked, this, &COptionDlg::apply_pages);
    connect(buttons, &QDialogButtonBox::accepted, this, [this] {
        apply_pages();
        accept();
    });
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
}

void COptionDlg::apply_pages() {
    for (option_page* const page : pages_)
        if (page->IsModified()) page->Apply();
    apply_->setEnabled(false);
}

} // namespace client
