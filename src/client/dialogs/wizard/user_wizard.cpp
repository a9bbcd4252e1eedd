#include "client/dialogs/wizard/user_wizard.h"

#include "client/dialogs/wizard/finish_ex_page.h"
#include "client/dialogs/wizard/finish_page.h"
#include "client/dialogs/wizard/login_page.h"
#include "client/dialogs/wizard/permit_page.h"
#include "client/dialogs/wizard/register_page.h"
#include "client/dialogs/wizard/set_config_page.h"

namespace client {
namespace {

std::vector<wizard_step> steps(program& owner) {
    constexpr std::uint32_t quit_without_folder = 344;
    return {
        {.page = new CWizardPermitDlg(owner)},
        {.page = new CWizardRegDlg(owner), .pages_back = 1},
        {.page = new CWizardLoginDlg(owner), .pages_back = 2},
        {.page = new CWizardSetConfigDlg(owner), .quit_question = quit_without_folder},
        {.page = new CWizardFinishDlg(owner), .is_last = true, .quit_question = quit_without_folder},
        {.page = new CWizardFinishDlgEx(owner), .is_last = true},
    };
}

} // namespace

CUserWizard::CUserWizard(program& owner) : wizard_frame(owner, steps(owner)) {}

} // namespace client
