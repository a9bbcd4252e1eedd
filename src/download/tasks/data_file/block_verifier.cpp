#include "download/tasks/data_file/block_verifier.h"

#include "plugin_support/base/assertion.h"

namespace ferrant {

block_verifier::block_verifier(cfgdata_info& record, read_buffer& buffer, std::uint64_t file_size,
                               run_callback on_run_end)
    : record_(record), stored_(buffer.readable_ranges()), on_run_end_(std::move(on_run_end)),
      file_size_(file_size) {
    calculator_.set_transfer(&buffer.transfer());
}

block_verifier::~block_verifier() {
    calculator_.clear_operation();
    calculator_.stop();
    calculator_.set_transfer(nullptr);
}

void block_verifier::add_stored(const range_queue& added) {
    calculator_.add_blocks(whole_blocks_touching(added));
}

void block_verifier::add_continued() {
    calculator_.set_pending_blocks(whole_blocks_touching(stored_));
}

void block_verifier::new_bcid_operation() {
    if (!operation_) operation_ = create_operation(0);
    if (!operation_) on_run_end_(false);
}

void block_verifier::calculate() {
    calculator_.start(file_size_, operation_);
    calculator_.pump();
}

void block_verifier::on_io_complete(plugin_support::asyn_io_operation* operation) {
    std::int32_t result = 0;
    std::uint32_t bytes = 0;
    operation->get()->GetIoResult(&result, &bytes);
    calculator_.clear_operation();
    if (result != bcid_calculator::run_succeeded && result != bcid_calculator::run_reset)
        return on_run_end_(false);
    // Also after a reset: blocks queued since then may have been hashed already.
    on_run_end_(true);
    calculate();
}

hub_bcid_record::comparison block_verifier::check_calculated() {
    debug_assert(has_bcid_for_each_verified_block());
    const bcids_info fresh = calculator_.take_new_bcids();
    if (!has_hub_bcids()) {
        // They also stay in the calculator's list, to be compared if the hub answers later.
        for (const auto& [index, bcid] : fresh) accept(index, bcid);
        return {bcids_info(), bcids_info()};
    }
    hub_bcid_record::comparison result = record_.hub_bcids.partition(calculator_.get_bcids());
    calculator_.get_bcids().clear();
    for (const auto& [index, bcid] : result.matched) accept(index, bcid);
    failed_.set_block_size(record_.block_size());
    for (const auto& [index, bcid] : result.mismatched) { // it may have been accepted before the hub answered
        failed_.set(index, bcid);
        record_.verified_bcids.erase(index);
        verified_.remove_range(block_range(index));
    }
    return result;
}

bool block_verifier::is_acceptable(std::uint32_t index, const content_id& bcid) const {
    bcids_info single;
    single.set(index, bcid);
    return !has_hub_bcids() || record_.hub_bcids.partition(single).mismatched.empty();
}

void block_verifier::accept(std::uint32_t index, const content_id& bcid) {
    vorhelm_assert(stored_.contains(block_range(index)));
    record_.verified_bcids.set(index, bcid);
    verified_.add_range(block_range(index));
}

bool block_verifier::accept_failed_block(std::uint32_t index) {
    const content_id* const found = failed_.find(index);
    if (!found) return false;
    const content_id bcid = *found;
    failed_.erase(index);
    accept(index, bcid);
    return true;
}

void block_verifier::forget(const range_queue& ranges) {
    calculator_.forget_blocks(ranges);
    failed_.erase_overlapping(ranges);
    record_.verified_bcids.erase_overlapping(ranges);
    verified_.remove_ranges(widen_to_blocks(ranges).ranges());
}

void block_verifier::start_over(std::uint32_t block_size) {
    calculator_.reset();
    record_.verified_bcids.clear();
    verified_.clear();
    failed_.clear();
    record_.set_block_size(block_size);
    add_stored(stored_);
}

void block_verifier::set_file_size(std::uint64_t file_size) {
    debug_assert(file_size == 0 || !stored_.intersects(range::between(file_size, range::open)));
    range_queue last_bytes; // of the file as it was and as it is now
    for (const std::uint64_t size : {file_size_, file_size})
        if (size != 0) last_bytes.add_range({size - 1, 1});
    forget(last_bytes);
    file_size_ = file_size;
    calculator_.set_file_size(file_size);
    add_stored(last_bytes);
}

void block_verifier::discard_hub_bcids() {
    record_.hub_bcids.discard();
    for (const auto& [index, bcid] : std::exchange(failed_, bcids_info())) accept(index, bcid);
}

bool block_verifier::has_bcid_for_each_verified_block() const {
    std::size_t blocks = 0;
    for (const range& r : verified_.ranges()) blocks += block_index(r.end() - 1) - block_index(r.pos()) + 1;
    return blocks == verified_bcids().size();
}

// Returns, in ascending order, the blocks that the ranges touch and whose bytes are all stored.
std::vector<std::uint32_t> block_verifier::whole_blocks_touching(const range_queue& ranges) const {
    std::vector<std::uint32_t> blocks;
    const range_queue widened = widen_to_blocks(ranges);
    for (const range& r : widened.ranges()) {
        for (std::uint64_t position = r.pos(); position < r.end(); position += record_.block_size()) {
            const std::uint32_t index = block_index(position);
            const range block = block_range(index);
            if (block.length() != 0 && stored_.contains(block)) blocks.push_back(index);
        }
    }
    return blocks;
}

range_queue block_verifier::widen_to_blocks(const range_queue& ranges) const {
    const std::uint64_t block_size = record_.block_size();
    vorhelm_assert(block_size != 0);
    range_queue blocks;
    for (const range& r : ranges.ranges()) {
        if (r.length() == 0) continue;
        const std::uint64_t last = r.end() - 1;
        blocks.add_range(
            range::between(r.pos() - r.pos() % block_size, last - last % block_size + block_size));
    }
    return blocks;
}

} // namespace ferrant
