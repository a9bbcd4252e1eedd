#pragma once

#include "platform/files/access.h"
#include "sync_engine/base/files/file_util.h"
#include "sync_engine/state/paths/sync_folder.h"

#include <functional>
#include <string>

namespace halvesta {

// A file in the engine's own folder that holds a whole content, verified and on the disk, and waits to be
// moved to its place.
struct spare_file {
    file_path path;
    file_util::file_info info;                    // when it was verified
    std::uint32_t mode = platform::new_file_mode; // with which a program would create it
    bool is_kept_copy = false;                    // so it stays where it is if it is not needed

    bool is_unchanged() const;
};

struct spare_file_order {
    file_path source; // the file to copy, or none if the spare file is there already
    file_path target;
    bool may_move = false; // the source is a kept copy, and becomes the spare file itself unless it is in use
    std::string content_id;
    std::uint64_t size = 0;
};

enum class spare_file_result {
    ready,
    source_missing,
    wrong_content, // of the source, or of the spare file itself
    disk_full,
    failed,
};

struct made_spare_file {
    spare_file_result result = spare_file_result::failed;
    spare_file file;         // if it is ready
    std::uint32_t error = 0; // why it has failed
};

// Makes a spare file from a copy of another file, a finished download or a kept copy. It takes as long as
// reading and writing the content, so it runs on a worker thread. `may_continue` is called now and then; if
// it returns false, the call fails soon.
made_spare_file make_spare_file(const sync_folder& folder, const spare_file_order& order,
                                const std::function<bool()>& may_continue);

// Makes one without content.
made_spare_file make_empty_spare_file(const sync_folder& folder, const file_path& target);

} // namespace halvesta
