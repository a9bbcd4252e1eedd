#pragma once

#include "plugin_support/base/speed_calculator.h"
#include "sync_engine/state/stores/block_list.h"
#include "sync_engine/transfer/upload_table.h"

#include <memory>
#include <string>

namespace halvesta {

// A version whose content the service has, so that its change can be committed.
struct uploaded_file {
    path_key key;
    std::string action_id;
};

enum class upload_state : std::uint32_t {
    added,      // waits for the upload check
    checking,   // in a check that is under way or has to be repeated
    queued,     // lacks chunks
    uploading,  // one of its chunks is under way
    failed,     // a chunk has failed, and is sent again soon
    held,       // cannot be read or sent, or the check refuses it; tried again later
    over_quota, // the account had no room for it; tried again later
    done,       // waits for its commit
    duplicate,  // another file with the same content is uploaded first
    count,
};

// A version of a file, on its way to the service.
class upload_file : public queued_transfer<upload_state> {
public:
    upload_file(const path_key& key, std::uint64_t size, std::string action_id, std::string gcid)
        : queued_transfer(key, size), action_id(std::move(action_id)), gcid(std::move(gcid)) {}

    std::size_t chunk_count() const { return (size() + file_chunk_size - 1) / file_chunk_size; }

    // Counts bytes that have been written for the chunk under way, with those of the request's head.
    void add_sent(std::uint32_t bytes) {
        if (!meter_) meter_ = std::make_unique<plugin_support::speed_calculator>(200, 25); // over 5 s
        meter_->add_bytes(bytes);
        sent += bytes;
    }
    // Frees what measures the speed: thousands of files may wait for their commit.
    void end_measurement() { meter_.reset(); }
    std::uint64_t speed() const { return meter_ ? meter_->get_speed() : 0; } // in bytes per second
    // Returns how many of its bytes the service has, with those that are under way.
    std::uint64_t done() const { return std::min(size(), stored + sent); }

    std::string action_id;             // names the version
    const std::string gcid;            // upload_queue has views into it
    std::vector<std::int32_t> missing; // the indexes of the chunks that the service lacks, the next one last
    std::uint64_t stored = 0;          // bytes of the other chunks
    std::uint64_t sent = 0;
    std::uint32_t retries = 0; // of chunks, since the file was last held
    std::uint32_t held_since = 0;

private:
    std::unique_ptr<plugin_support::speed_calculator> meter_; // exists while it is being sent
};

} // namespace halvesta
