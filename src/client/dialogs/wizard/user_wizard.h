#pragma once

#include "client/dialogs/wizard/wizard_frame.h"

namespace client {

// The wizard for a user who is not logged in: register or log in, then set up the sync folder.
class CUserWizard : public wizard_frame {
    Q_OBJECT

public:
    explicit CUserWizard(program& owner);
};

} // namespace client
