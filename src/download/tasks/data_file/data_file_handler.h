#pragma once

#include "download/tasks/data_file/block_repair.h"
#include "download/tasks/data_file/block_verifier.h"
#include "download/tasks/data_file/origin_check.h"
#include "download/tasks/progress/progress_saver.h"
#include "download/tasks/records/file_information.h"

namespace ferrant {

// The block layer of one data file: it stores received bytes in the disk cache, has finished blocks verified,
// keeps the progress record, and tells the engine when the download is complete. It never touches the file
// itself. Frame thread only.
//
// A byte passes through these sets. Discarding it takes it out of all of them.
//   received    in the file information: nobody needs to fetch it
//   stored      in the read buffer: the disk cache has it. Every stored byte is received.
//   downloaded  in the progress record: the cache has confirmed that it is on the disk. It is stored.
//   verified    in the verifier: its block has an accepted BCID. It is stored, but maybe not yet downloaded.
// The download is complete when every byte is both downloaded and verified.
class data_file_handler final : private file_io_write_complete_callback,
                                private plugin_support::asyn_message_handler {
public:
    // Begins a new file. Bytes stay in the cache until `open`.
    data_file_handler(engine_messenger engine, file_information& file, cfgdata_info& record,
                      read_buffer& buffer);
    // Continues the data file at `path`, which holds what the record names. No block is verified before
    // new_bcid_operation.
    data_file_handler(engine_messenger engine, file_information& file, cfgdata_info& record,
                      read_buffer& buffer, const std::string& path, progress_saver& saver);
    ~data_file_handler() override;

    // Starts writing to the data file. The saver must live until release_file or close_transfer.
    void open(const std::string& path, progress_saver& saver);
    // Closes the data file so that it can be renamed or resized. Bytes stay in the cache until the next
    // `open`.
    void release_file();
    // Closes the data file for good, and drops what is not on the disk.
    void close_transfer();
    // Accepts the BCIDs of a continued file and starts calculating those that it lacks.
    void new_bcid_operation();

    // Takes bytes from a source. Those that are stored already, or lie beyond a known size, are ignored.
    void write(file_piece piece, std::string_view url);
    // Starts writing all stored bytes to the data file, if that is open.
    void flush();
    // Posts message_writes_done as soon as all that is stored now is on the disk; at once without a file.
    void check_completion();
    bool is_awaiting_writes() const { return awaited_.has_value(); } // that message is still to be posted
    bool is_complete() const;

    // Takes the size from the file information, and discards what lies beyond it.
    void size_changed();
    // Does the same for a size that is final because the source has ended, even if it is 0. The block size
    // stays that of an unknown size, so a large file is not read back to be hashed again. Its GCID is then
    // comparable only with those of the same block size, which is stored and reported with it.
    void size_settled();
    // Calculates all BCIDs anew if the block size is another one.
    void set_block_size(std::uint32_t block_size);

    // Verifies the BCIDs calculated so far against those that the hub has just sent, and posts the results.
    void check_against_hub();
    void discard_hub_bcids();
    const range_queue& get_verified_ranges() const { return verifier_.verified_ranges(); }
    origin_check& origin() { return origin_; }

    // Takes the ranges back, so that they are fetched again.
    void discard_ranges(const range_queue& ranges);
    // Accepts a stored block although the hub has another BCID for it. Returns false if there is no such
    // block.
    bool accept_failed_block(std::uint32_t index);
    // Takes back what these sources delivered of blocks that are not verified.
    void drop_unverified(const std::vector<std::string>& urls);
    // Takes back what all other sources delivered, and verifies the rest again.
    void keep_only_url(std::string_view url);

    // The blocks under repair.
    mixed_data_receiver& held() { return repair_.mixed(); }
    const block_repair& receivers() const { return repair_; }
    // Deletes the simple receivers that pass the test. Their bytes count as missing.
    void remove_receivers(const block_repair::receiver_test& test);
    // Stores, unchecked, what the best receiver of each held range has, and deletes all of that range.
    void settle_receivers();

private:
    void on_written(const range_queue& ranges) override;
    void on_write_failed(std::uint32_t error) override;
    void on_message(std::uint32_t, std::intptr_t, std::intptr_t) override { advance(); }
    void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}
    void on_calculated();
    void on_calculation_failed();

    range_queue store(const file_piece& piece, std::string_view url);
    bool assemble(const file_piece& piece, std::string_view url);
    void check_block(const simple_data_receiver& receiver);
    block_check_record check_calculated();
    void mark_missing(range_queue ranges);
    void assert_nested_sets() const;
    void advance();
    void advance_later();
    void report_progress();

    const range_queue& stored() const { return buffer_->readable_ranges(); }

    const engine_messenger engine_;
    file_information& file_;
    cfgdata_info& record_;
    const com_ptr<read_buffer> buffer_;
    progress_saver* saver_ = nullptr; // set exactly while the data file is open
    block_verifier verifier_{record_, *buffer_, file_.get_file_size(),
                             [this](bool ok) { ok ? on_calculated() : on_calculation_failed(); }};
    block_repair repair_;
    origin_check origin_;
    decltype(range_maps::by_url) delivered_; // the source of each stored byte

    std::optional<range_queue> awaited_; // check_completion waits until these are downloaded
    bool was_released_ = false;          // by release_file, which makes reads fail
    bool size_settled_ = false;
    bool complete_reported_ = false;
    bool transfer_closed_ = false; // the unit is no longer ours: the engine may put it over the finished file
};

} // namespace ferrant
