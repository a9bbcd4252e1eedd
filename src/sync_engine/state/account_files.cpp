#include "sync_engine/state/account_files.h"

#include "platform/error.h"
#include "platform/files/access.h"
#include "sync_engine/state/file_errors.h"

namespace halvesta {

void make_private(const platform::path_argument& path) {
    if (!platform::restrict_to_owner(path) && platform::last_error() != platform::file_not_found)
        log_file_error("restrict access to", path.text());
}

} // namespace halvesta
