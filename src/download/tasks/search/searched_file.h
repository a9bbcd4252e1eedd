#pragma once

#include "download/tasks/content_ids/content_id.h"

namespace ferrant {

// The file of a task, as the search for its sources uses it. "Samples" are the bytes that its CID is made of.
class searched_file {
public:
    virtual std::uint64_t size() const = 0;           // 0 while it is unknown
    virtual std::uint64_t missing_bytes() const = 0;  // not received yet
    virtual std::uint32_t download_speed() const = 0; // bytes per second

    virtual void fetch_samples_first() = 0;
    virtual bool has_received_samples() const = 0;
    // Starts writing what was received to the disk.
    virtual void flush() = 0;
    virtual bool has_stored_samples() const = 0;
    // Returns nothing if the stored samples cannot be read.
    virtual std::optional<content_id> compute_cid() const = 0;

protected:
    ~searched_file() = default;
};

} // namespace ferrant
