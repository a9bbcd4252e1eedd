// The byte range types, which all of the task code uses.
#pragma once

#include "plugin_support/ranges/range_queue.h"

namespace ferrant {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

} // namespace ferrant
