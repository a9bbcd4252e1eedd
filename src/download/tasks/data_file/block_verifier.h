#pragma once

#include "download/tasks/data_file/read_buffer.h"
#include "download/tasks/progress/cfgdata_info.h"

#include <functional>

namespace ferrant {

// Decides which blocks of a data file are right. It has the record's calculator hash every block as soon as
// all its bytes are stored, and compares the result with the hub's BCID. When the hub has none, or none that
// fit the file, it accepts the result.
//
// The verified ranges are exactly the blocks that have a BCID in the record's verified list, and all their
// bytes are stored. Its owner keeps that true by calling `forget` before it drops bytes.
class block_verifier final : private plugin_support::asyn_io_handler {
public:
    // Called when the calculator has ended a run, with false if it could not read a block.
    using run_callback = std::function<void(bool succeeded)>;

    // The stored bytes are the buffer's readable ranges.
    block_verifier(cfgdata_info& record, read_buffer& buffer, std::uint64_t file_size,
                   run_callback on_run_end);
    ~block_verifier() override;

    std::uint64_t file_size() const { return file_size_; } // 0 while it is unknown
    std::uint32_t block_index(std::uint64_t position) const { return verified_bcids().block_index(position); }
    range block_range(std::uint32_t index) const { return verified_bcids().block_range(index, file_size_); }
    const range_queue& verified_ranges() const { return verified_; }

    // Queues the blocks that these newly stored bytes have completed.
    void add_stored(const range_queue& added);
    // Takes over the BCIDs that a continued file has for its whole blocks, and queues the blocks without one.
    void add_continued();
    // Allows the calculator to run.
    void new_bcid_operation();
    // Hashes queued blocks as far as the cache has their bytes, and arranges for the rest.
    void calculate();

    // Verifies the BCIDs calculated since the last call. Returns what the comparison with the hub's found:
    // nothing when they were accepted without it. A block that failed has no BCID any more.
    hub_bcid_record::comparison check_calculated();
    // Returns false if the hub has another BCID for the block.
    bool is_acceptable(std::uint32_t index, const content_id& bcid) const;
    // Marks a stored block as verified.
    void accept(std::uint32_t index, const content_id& bcid);
    // Does so for a block that has failed, with the BCID that it has. Returns false if there is no such
    // block.
    bool accept_failed_block(std::uint32_t index);

    // Forgets all that is known of the blocks that the ranges touch.
    void forget(const range_queue& ranges);
    // Forgets all BCIDs, and queues every whole block again with this block size.
    void start_over(std::uint32_t block_size);
    // Takes another file size, which changes the last block. No stored byte may lie beyond it.
    void set_file_size(std::uint64_t file_size);
    // Gives the hub's BCIDs up, and accepts the blocks that failed against them and are still stored.
    void discard_hub_bcids();

private:
    void on_io_complete(plugin_support::asyn_io_operation* operation) override;

    const bcids_info& verified_bcids() const { return record_.verified_bcids; }
    bool has_bcid_for_each_verified_block() const;
    bool has_hub_bcids() const { return record_.hub_bcids.has_bcids_for(file_size_, record_.block_size()); }
    std::vector<std::uint32_t> whole_blocks_touching(const range_queue& ranges) const;
    range_queue widen_to_blocks(const range_queue& ranges) const;

    cfgdata_info& record_;
    bcid_calculator& calculator_ = record_.calculator;
    const range_queue& stored_;
    const run_callback on_run_end_;
    std::uint64_t file_size_;
    range_queue verified_;
    bcids_info failed_; // of the stored blocks for which the hub has another one
    plugin_support::asyn_io_operation* operation_ = nullptr; // null until new_bcid_operation
};

} // namespace ferrant
