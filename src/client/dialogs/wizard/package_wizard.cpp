#include "client/dialogs/wizard/package_wizard.h"

#include "client/dialogs/wizard/finish_page.h"
#include "client/dialogs/wizard/introduce_page.h"
#include "client/dialogs/wizard/login_page.h"
#include "client/dialogs/wizard/register_page.h"

namespace client {
namespace {

std::vector<wizard_step> steps(program& owner) {
    constexpr std::uint32_t account_exists = 444; // one can only log in here after registering
    return {
        {.page = new CPackIntroduceDlg(owner), .next_text = 247, .cancel_text = 248},
        {.page = new CWizardRegDlg(owner, account_exists), .pages_back = 1},
        {.page = new CWizardLoginDlg(owner), .pages_back = 1},
        {.page = new CWizardFinishDlg(owner), .is_last = true},
    };
}

} // namespace

CPackageWizard::CPackageWizard(program& owner) : wizard_frame(owner, steps(owner)) {}

} // namespace client
