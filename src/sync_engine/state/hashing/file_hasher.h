#pragma once

#include "platform/handle.h"
#include "sync_engine/base/pool.h"
#include "sync_engine/state/hashing/content_id.h"
#include "sync_engine/state/hashing/hash_request.h"
#include "sync_engine/state/paths/sync_folder.h"

#include <functional>
#include <memory>

namespace halvesta {

// Hashes one file of the sync folder after another on the calling thread, which pauses regularly so that it
// never saturates disk and processor.
class file_hasher {
public:
    explicit file_hasher(const sync_folder& folder) : folder_(folder) {}

    // Computes the result of its request. `hashed` means that the hashes are those of the version that was
    // asked for. After each read `may_continue` is called; if it returns false, the result is `cancelled`.
    void hash(hash_result& result, const std::function<bool()>& may_continue);

    // Adds the hashes of an open file's chunks to the result, whatever the file's path. The request must have
    // its size.
    hash_code hash_chunks(platform::handle file, hash_result& result,
                          const std::function<bool()>& may_continue);

private:
    struct free_block {
        void operator()(void* block) const { pool_free(block); }
    };

    hash_code check_path(const hash_request& request) const;
    hash_code check_place(const hash_request& request) const;
    hash_code hash_file(hash_result& result, const std::function<bool()>& may_continue);
    void add_with_pauses(std::string_view data);

    const sync_folder& folder_;
    std::unique_ptr<void, free_block> buffer_; // one chunk
    chunk_hasher hasher_;
    std::size_t blocks_since_pause_ = 0;
};

} // namespace halvesta
