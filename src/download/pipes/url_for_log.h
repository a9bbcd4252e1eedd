#pragma once

#include "plugin_support/url/url_for_log.h"

namespace ferrant {

using plugin_support::url_for_log;

} // namespace ferrant
