#pragma once

#include "download/tasks/data_file/data_receivers.h"

#include <functional>
#include <optional>
#include <vector>

namespace ferrant {

// What one source has delivered of a block under repair.
struct source_ranges {
    std::string url;
    range_queue ranges;

    bool operator==(const source_ranges&) const = default;
};

// The receivers of a data file: the mixed one, and at most one simple receiver for each block and source,
// none of them complete.
class block_repair {
public:
    using receiver_test = std::function<bool(const simple_data_receiver&)>;

    mixed_data_receiver& mixed() { return mixed_; }

    // Copies a piece of a block to its source's receiver. Takes that out and returns it when it is complete.
    std::optional<simple_data_receiver> receive(range block, const file_piece& piece, std::string_view url);

    // Deletes the receivers that pass the test. Returns the ranges that they had received.
    range_queue remove_if(const receiver_test& test);
    // Takes out, for each held range, the receiver with the most bytes (the first of equals), and deletes its
    // competitors.
    std::vector<simple_data_receiver> take_best();

    // Returns the ranges that any of the simple receivers has received.
    range_queue received() const;
    // Returns what each source has delivered of the block.
    std::vector<source_ranges> collect_source_ranges(range block) const;

private:
    mixed_data_receiver mixed_;
    std::vector<simple_data_receiver> simple_; // oldest first
};

} // namespace ferrant
