#pragma once

#include "platform/threads/clock.h"
#include "sync_engine/base/files/file_path.h"
#include "sync_engine/session/texts/locale_module.h"

namespace halvesta {

// Returns the path that a local file or folder gets when it makes room for the service's version: that of
// make_conflict_name, with the file's own name cut until the new one fits on the disk. It is cut further if
// that lets the file be synced.
file_path make_conflict_path(const file_path& path, const locale_module& locale, platform::file_time time);

} // namespace halvesta
