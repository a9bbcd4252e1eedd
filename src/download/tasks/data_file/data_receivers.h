// Where received bytes go. Most go straight to the disk cache. Those of a block under repair are first
// assembled in memory, apart for each source, so that a wrong block names exactly one source and never
// reaches the file.
#pragma once

#include "download/tasks/range_types.h"

#include <memory>
#include <string>

namespace ferrant {

// A range of the file and its bytes, which the caller owns.
struct file_piece {
    range where;
    const char* data;

    // Returns the piece for a range inside this one.
    file_piece part(range r) const { return {r, data + (r.pos() - where.pos())}; }
};

// Knows the held ranges: the blocks under repair, whose bytes must not be stored unchecked.
class mixed_data_receiver {
public:
    // Splits a range into the parts that may be stored at once and those that are held.
    void split(range r, range_queue& direct, range_queue& held) const;

    void hold_range(range r);
    void release_range(range r);
    void release_all();
    const range_list& held_list() const { return held_list_; } // as they were given

private:
    range_queue held_;
    range_list held_list_;
};

// Assembles one block from the bytes of one source. The received parts lie inside the block.
class simple_data_receiver {
public:
    simple_data_receiver(range block, std::string_view url);

    // Copies a piece that lies inside the block. Bytes that came before are overwritten.
    void receive(const file_piece& piece);

    range block() const { return block_; }
    const std::string& url() const { return url_; }
    const range_queue& received() const { return received_; }
    bool is_complete() const { return received_.contains(block_); }
    // Returns the whole block, of which only the received parts may be read.
    file_piece content() const { return {block_, buffer_.get()}; }

private:
    range block_;
    std::string url_;
    range_queue received_;
    std::unique_ptr<char[]> buffer_;
};

} // namespace ferrant
