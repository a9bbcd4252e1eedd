#pragma once

#include "plugin_support/ranges/range.h"
#include "sync_engine/base/background_worker.h"
#include "sync_engine/state/paths/sync_folder.h"

namespace halvesta {

struct chunk_request {
    std::u16string path; // as the service names it
    plugin_support::range range;
    std::string hash;
};

enum class read_result {
    ok,
    changed,    // the file is not, or no longer, the one that has this chunk
    locked,     // access is denied, or another program keeps the file from being read
    unreadable, // for any other reason
};

// Reads chunks of files and compares them with their hashes, one at a time, on a thread of its own.
class chunk_reader {
public:
    // Receives the chunk's bytes if the result is ok.
    using callback = std::function<void(read_result result, std::string data)>;

    explicit chunk_reader(const sync_folder& folder) : folder_(folder) {}

    // Queues a request. `on_read` is called on the frame thread, unless `token` expires first.
    void read(chunk_request request, std::weak_ptr<const void> token, callback on_read);

private:
    const sync_folder& folder_;
    background_worker worker_;
};

} // namespace halvesta
