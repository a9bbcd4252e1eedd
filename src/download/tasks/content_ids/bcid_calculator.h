#pragma once

#include "download/tasks/content_ids/bcids_info.h"
#include "download/tasks/content_ids/block_reader.h"
#include "plugin_support/crypto/digest.h"
#include "plugin_support/framework_client/asyn_io_handler.h"

#include <cstdint>
#include <future>
#include <memory>
#include <vector>

namespace ferrant {

// Calculates the BCIDs of finished blocks by reading them back through the disk cache. The newest come first:
// they are still cached, and would not be for long if they waited for one that must be read from the disk.
//
// A run lasts from `start` until the owner has received the operation's completion and called
// `clear_operation`. The operation is posted exactly once for each run. A run may end with blocks still
// queued, so that a long queue does not hold up the frame thread: the owner then starts the next.
//
// The first block of a run, if it is large, is hashed on a thread of its own, which then posts the operation;
// the frame thread meanwhile receives the next. Whatever reads or forgets BCIDs waits for that thread first,
// so it is as if the block had been hashed at once. Frame thread only.
class bcid_calculator final : public file_io_read_complete_callback {
public:
    // The error code of the completed operation.
    enum run_result : std::int32_t {
        run_succeeded = 0,
        run_failed = 1930, // a read failed, or `stop` was called
        run_reset = 20070908,
    };

    // Sets where blocks are read from; null while there is no data file.
    void set_transfer(block_reader* transfer) { transfer_ = transfer; }
    // Changes the size that the last block is cut to, also during a run.
    void set_file_size(std::uint64_t file_size);

    // Queues blocks, which are hashed in this order.
    void add_blocks(const std::vector<std::uint32_t>& blocks);
    // Prepares a continued file: keeps the stored BCIDs of the finished blocks only, and queues the finished
    // blocks that have none.
    void set_pending_blocks(const std::vector<std::uint32_t>& finished);
    // Forgets every block that the ranges touch, whether calculated, queued or half hashed. Call it when
    // their bytes are discarded.
    void forget_blocks(const range_queue& ranges);
    std::size_t pending_count() const { return queue_.size(); }

    // Begins a run that ends by posting the operation. Returns false, and keeps no operation, if a run is
    // under way, no block is queued or no transfer is set.
    bool start(std::uint64_t file_size, plugin_support::asyn_io_operation* operation);
    // Hashes what the cache can deliver now. Call it after every `start`, also one that returned false:
    // blocks queued during a run are then hashed while they are still cached. Does nothing outside a run.
    void pump();
    bool is_running() const { return operation_ != nullptr; }
    // Ends the run. Call it when the operation's completion arrives, or before the operation is deleted.
    void clear_operation();

    // Both forget the queue and all BCIDs. They post the operation, with run_failed and run_reset, unless it
    // was posted already.
    void stop() { cancel(run_failed); }
    void reset() { cancel(run_reset); }

    // The calculated BCIDs. The owner sets their block size before it queues a block.
    bcids_info& get_bcids();
    const bcids_info& get_bcids() const { return bcids_; } // does not wait: a block may still be missing
    // Returns those of get_bcids() that were calculated, or kept by set_pending_blocks, since the last call.
    bcids_info take_new_bcids();

    void on_data_readable(const range_queue& ranges) override;
    void on_read_failed(const range_queue& ranges, std::uint32_t error) override;
    void on_unit_error(std::uint32_t) override {} // the writer reports it

private:
    struct read_space {
        std::unique_ptr<std::uint8_t[]> bytes;
        std::uint64_t size = 0;
    };

    range unhashed_range() const;
    bool waits_for(const range_queue& ranges) const;
    std::uint32_t read(range wanted);
    bool hash_in_background(std::uint32_t length);
    void finish_background();
    void finish_block();
    void store(std::uint32_t index, const content_id& bcid);
    void drop_block();
    void restart_block();
    void post(run_result result);
    void cancel(run_result result);

    block_reader* transfer_ = nullptr;
    std::uint64_t file_size_ = 0;
    bcids_info bcids_;
    std::vector<std::uint32_t> new_blocks_; // for take_new_bcids

    std::vector<std::uint32_t> queue_;  // the next one is at its end
    plugin_support::sha1_context hash_; // of the first `hashed_` bytes of the next block
    std::uint32_t hashed_ = 0;
    read_space buffer_; // kept between runs: nearly every block has a run of its own

    plugin_support::asyn_io_operation* operation_ = nullptr; // the owner's; set exactly during a run
    bool posted_ = false;                                    // or about to be, by the thread

    std::uint32_t background_block_ = 0; // has left the queue
    read_space background_buffer_;
    // Valid until it is stored. Declared after the buffer, because its destruction waits for the thread.
    std::future<content_id> background_bcid_;
};

} // namespace ferrant
