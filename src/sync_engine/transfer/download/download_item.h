#pragma once

#include "sync_engine/state/tree/sync_state.h"
#include "sync_engine/transfer/download/download_task.h"
#include "sync_engine/transfer/download/spare_file.h"
#include "sync_engine/transfer/upload_table.h"

#include <memory>
#include <optional>

namespace halvesta {

enum class download_state : std::uint32_t {
    queued,       // waits to be examined
    local_change, // waits until the content of the local file is known
    failed,       // is examined again later
    duplicate,    // another item fetches the same content first
    remote,       // waits for its download
    remote_again, // the same, after a failure
    downloading,
    preparing, // its content is being copied or verified
    ready,     // its spare file waits to be installed
    installed, // waits to be recorded
    count,
};

// A version of a file or folder, on its way from the service into the sync folder.
class download_item : public queued_transfer<download_state> {
public:
    explicit download_item(const file_node& node)
        : queued_transfer(node.key, static_cast<std::uint64_t>(std::max<std::int64_t>(node.server.size, 0))),
          dir(node.server.dir), gcid(node.server.gcid) {}

    // Returns true if this is still the version that the service has.
    bool is_version_of(const file_node& node) const {
        return node.server.state == server_state::changed && node.server.dir == dir &&
               node.server.gcid == gcid &&
               std::cmp_equal(std::max<std::int64_t>(node.server.size, 0), size());
    }

    dir_flag dir;
    std::string gcid;
    std::uint32_t failures = 0;
    std::string failure; // of the last download
    // Whether to ask the session's file server, in place of the one that the service has named for the file.
    bool asks_session_server = false;

    std::unique_ptr<download_task> task;          // while it is downloading
    std::shared_ptr<const file_path> preparation; // the coming spare file, while it is preparing
    std::optional<spare_file> spare;              // once its content is here
    std::optional<installed_entry> entry;         // once it is installed
};

} // namespace halvesta
