// The build looks for Qt's signals only in headers that have a source.
#include "client/dialogs/wizard/wizard_page.h"
