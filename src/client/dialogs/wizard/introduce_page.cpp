#include "client/dialogs/wizard/introduce_page.h"

#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/common/option_banner.h"
#include "client/text/locale.h"

#include <QVBoxLayout>

namespace client {
namespace {

constexpr std::uint32_t introduction = 425;

} // namespace

CPackIntroduceDlg::CPackIntroduceDlg(program& owner, QWidget* parent) : wizard_page(parent), program_(owner) {
    auto* const banner = with_id(new COptionBanner, 1036);
    banner->SetImage("package.png", 500, 332);
    auto* const text = new QLabel(LoadLocaleString(introduction));
    text->setWordWrap(true);

    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(banner, 0, Qt::AlignHCenter);
    layout->addWidget(text);
    layout->addStretch();
    ++owner.statistics.count.wizard.introduction_shown;
}

void CPackIntroduceDlg::OnNext() {
    ++program_.statistics.count.wizard.introduction_passed;
    ++program_.statistics.count.wizard.registration_page_shown;
    Q_EMIT go_on();
}

} // namespace client
