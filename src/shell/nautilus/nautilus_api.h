// Nautilus's interface for extensions.
#pragma once

#include <gio/gio.h>

// The header gives the functions that an extension exports no C linkage.
extern "C" {
#include <nautilus-extension.h>
}
