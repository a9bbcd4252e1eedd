#include "download/tasks/content_ids/bcid_calculator.h"

#include "plugin_support/base/assertion.h"

#include <algorithm>
#include <utility>

namespace ferrant {
namespace {

// About as much is hashed in one call, which takes a few milliseconds.
constexpr std::uint64_t max_bytes_per_pump = 2 * max_block_size;
// For a smaller block, starting a thread would cost about as much as it saves.
constexpr std::uint32_t min_background_block = 512 * 1024;

} // namespace

void bcid_calculator::set_file_size(std::uint64_t file_size) {
    if (std::exchange(file_size_, file_size) == file_size || queue_.empty()) return;
    restart_block();
    post(run_succeeded); // the notice that the run waits for may concern bytes that the file no longer has
}

void bcid_calculator::add_blocks(const std::vector<std::uint32_t>& blocks) {
    if (blocks.empty()) return;
    debug_assert(bcids_.block_size() != 0);
    if (hashed_ != 0) restart_block(); // the one that was next
    queue_.insert(queue_.end(), blocks.rbegin(), blocks.rend());
}

void bcid_calculator::set_pending_blocks(const std::vector<std::uint32_t>& finished) {
    finish_background();
    bcids_info kept(bcids_.block_size());
    std::vector<std::uint32_t> missing;
    for (const std::uint32_t index : finished) {
        if (const content_id* bcid = bcids_.find(index)) {
            kept.set(index, *bcid);
            new_blocks_.push_back(index);
        } else {
            missing.push_back(index);
        }
    }
    bcids_ = std::move(kept);
    add_blocks(missing);
}

void bcid_calculator::forget_blocks(const range_queue& ranges) {
    finish_background();
    bcids_.erase_overlapping(ranges);
    const auto is_touched = [&](std::uint32_t index) {
        return ranges.intersects(bcids_.block_range(index, 0));
    };
    if (!queue_.empty() && is_touched(queue_.back())) {
        restart_block();
        post(run_succeeded); // no notice will come for discarded bytes
    }
    std::erase_if(queue_, is_touched);
}

bool bcid_calculator::start(std::uint64_t file_size, plugin_support::asyn_io_operation* operation) {
    if (is_running() || queue_.empty() || !transfer_ || !operation) return false;
    set_file_size(file_size);
    operation_ = operation;
    return true;
}

void bcid_calculator::pump() {
    if (!is_running()) return;
    if (!transfer_) return clear_operation();
    for (std::uint64_t total = 0; !queue_.empty() && total < max_bytes_per_pump;) {
        const range wanted = unhashed_range();
        const std::uint32_t bytes = wanted.length() != 0 ? read(wanted) : block_reader::not_valid;
        if (bytes == 0) return;                 // until the notice
        if (bytes == block_reader::not_valid) { // it is queued again when its bytes have come
            drop_block();
            continue;
        }
        vorhelm_assert(bytes <= wanted.length());
        total += bytes;
        if (hashed_ == 0 && bytes == wanted.length() && hash_in_background(bytes)) continue;
        hash_.update(buffer_.bytes.get(), bytes);
        hashed_ += bytes;
        if (bytes == wanted.length()) finish_block();
    }
    post(run_succeeded);
}

void bcid_calculator::clear_operation() {
    finish_background();
    operation_ = nullptr;
    posted_ = false;
}

bcids_info& bcid_calculator::get_bcids() {
    finish_background();
    return bcids_;
}

bcids_info bcid_calculator::take_new_bcids() {
    finish_background();
    bcids_info taken(bcids_.block_size());
    for (const std::uint32_t index : std::exchange(new_blocks_, {}))
        if (const content_id* bcid = bcids_.find(index)) taken.set(index, *bcid);
    return taken;
}

void bcid_calculator::on_data_readable(const range_queue& ranges) {
    if (waits_for(ranges)) pump();
}

void bcid_calculator::on_read_failed(const range_queue& ranges, std::uint32_t) {
    // The block stays queued. If the run was posted already, the next one reads it again.
    if (waits_for(ranges)) post(run_failed);
}

range bcid_calculator::unhashed_range() const {
    vorhelm_assert(!queue_.empty());
    const range block = bcids_.block_range(queue_.back(), file_size_);
    return range::between(block.pos() + hashed_, block.end());
}

bool bcid_calculator::waits_for(const range_queue& ranges) const {
    return is_running() && !queue_.empty() && ranges.contains(range(unhashed_range().pos(), 1));
}

std::uint32_t bcid_calculator::read(range wanted) {
    if (buffer_.size < wanted.length())
        buffer_ = {std::make_unique_for_overwrite<std::uint8_t[]>(wanted.length()), wanted.length()};
    return transfer_->read_now(buffer_.bytes.get(), wanted);
}

// Hands the next block, which is all in the buffer, to a thread. Returns false if the caller has to hash it.
// So blocks that come faster than the thread hashes them slow the download, and do not pile up.
bool bcid_calculator::hash_in_background(std::uint32_t length) {
    if (length < min_background_block || posted_) return false;
    operation_->get()->SetIoResult(run_succeeded, 0);
    try {
        background_bcid_ =
            std::async(std::launch::async, [bytes = buffer_.bytes.get(), length, operation = operation_] {
                const content_id bcid = sha1_buffer(bytes, length);
                operation->post_complete();
                return bcid;
            });
    } catch (const std::system_error&) {
        return false; // no thread
    }
    posted_ = true;
    std::swap(buffer_, background_buffer_);
    background_block_ = queue_.back();
    drop_block();
    return true;
}

void bcid_calculator::finish_background() {
    if (background_bcid_.valid()) store(background_block_, background_bcid_.get());
}

void bcid_calculator::finish_block() {
    content_id bcid;
    hash_.final(bcid);
    store(queue_.back(), bcid);
    drop_block();
}

void bcid_calculator::store(std::uint32_t index, const content_id& bcid) {
    bcids_.set(index, bcid);
    new_blocks_.push_back(index);
}

void bcid_calculator::drop_block() {
    queue_.pop_back();
    restart_block();
}

void bcid_calculator::restart_block() {
    hash_.init();
    hashed_ = 0;
}

void bcid_calculator::post(run_result result) {
    if (!is_running() || std::exchange(posted_, true)) return;
    operation_->get()->SetIoResult(result, 0);
    operation_->post_complete();
}

void bcid_calculator::cancel(run_result result) {
    finish_background();
    queue_.clear();
    restart_block();
    bcids_.clear();
    new_blocks_.clear();
    buffer_ = {};
    background_buffer_ = {};
    post(result);
}

} // namespace ferrant
