#pragma once

#include "client/dialogs/wizard/wizard_frame.h"

namespace client {

// The wizard for the first start after an installation: it introduces the program, and always registers a new
// account.
class CPackageWizard : public wizard_frame {
    Q_OBJECT

public:
    explicit CPackageWizard(program& owner);
};

} // namespace client
