#include "download/tasks/data_file/data_file_handler.h"

#include "platform/debug_text.h"
#include "platform/error.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/base/exceptions.h"

namespace ferrant {
namespace {

bool covers_file(const range_queue& ranges, std::uint64_t file_size) {
    return file_size == 0 || ranges.contains(range(0, file_size));
}

// Returns the parts of `all` inside `few`, without walking through `all`.
range_queue parts_within(const range_queue& all, const range_queue& few) {
    range_queue parts;
    range_list common;
    for (const range& r : few.ranges()) {
        all.intersect_range_to(r, common);
        parts.add_ranges(common);
    }
    return parts;
}

} // namespace

data_file_handler::data_file_handler(engine_messenger engine, file_information& file, cfgdata_info& record,
                                     read_buffer& buffer)
    : engine_(engine), file_(file), record_(record), buffer_(&buffer) {
    record_.set_block_size(calc_block_size(file_.get_file_size()));
    buffer_->transfer().set_callbacks(this, &record_.calculator);
    buffer_->transfer().open(file_.get_file_size());
    verifier_.new_bcid_operation();
}

data_file_handler::data_file_handler(engine_messenger engine, file_information& file, cfgdata_info& record,
                                     read_buffer& buffer, const std::string& path, progress_saver& saver)
    : engine_(engine), file_(file), record_(record), buffer_(&buffer) {
    buffer_->transfer().set_callbacks(this, &record_.calculator);
    open(path, saver);
    file_.set_received(stored());
    verifier_.add_continued();
    for (const auto& [url, ranges] : record_.ranges.by_url)
        if (range_queue kept = parts_within(stored(), ranges); !kept.ranges().empty())
            delivered_.emplace(url, std::move(kept));
}

data_file_handler::~data_file_handler() {
    close_transfer();
}

void data_file_handler::open(const std::string& path, progress_saver& saver) {
    debug_assert(!saver_);
    debug_assert(!transfer_closed_);
    record_.data_path = path;
    saver_ = &saver;
    buffer_->open_unit(path, verifier_.file_size(), record_.ranges.downloaded);
    if (awaited_) flush();
    advance_later();
}

void data_file_handler::release_file() {
    saver_ = nullptr;
    was_released_ = true;
    buffer_->transfer().reset();
}

void data_file_handler::close_transfer() {
    if (std::exchange(transfer_closed_, true)) return;
    saver_ = nullptr;
    close(); // no more advance_later
    buffer_->detach();
    buffer_->close();
    record_.calculator.set_transfer(nullptr);
}

void data_file_handler::new_bcid_operation() {
    verifier_.new_bcid_operation();
    if (block_check_record checks = check_calculated(); !checks.empty())
        engine_.post_blocks_checked(std::move(checks));
    advance();
}

void data_file_handler::write(file_piece piece, std::string_view url) {
    const std::uint64_t limit = verifier_.file_size() != 0 ? verifier_.file_size() : range::open;
    if (piece.where.pos() >= limit) return;
    piece.where.set_length(std::min(piece.where.length(), limit - piece.where.pos()));

    range_queue direct, held;
    repair_.mixed().split(piece.where, direct, held);
    bool has_stored = false;
    for (const range& r : direct.ranges()) {
        const range_queue added = store(piece.part(r), url);
        verifier_.add_stored(added);
        has_stored |= !added.ranges().empty();
    }
    for (const range& r : held.ranges()) has_stored |= assemble(piece.part(r), url);
    if (has_stored) advance();
}

// Hands the cache those bytes of the piece that it lacks, and returns their ranges.
range_queue data_file_handler::store(const file_piece& piece, std::string_view url) {
    range_queue added;
    stored().gaps_in(piece.where, added);
    if (added.ranges().empty()) return added;
    vorhelm_assert(!transfer_closed_);
    if (!buffer_->transfer().write(piece.data, piece.where)) {
        on_write_failed(platform::not_enough_memory);
        return {};
    }
    auto source = delivered_.find(url);
    if (source == delivered_.end()) source = delivered_.emplace(url, range_queue()).first;
    source->second.add_ranges(added.ranges());
    file_.add_received(added);
    buffer_->refresh_ranges(added);
    return added;
}

// Gives held bytes to the simple receivers, block by block. Returns true if that completed a block.
bool data_file_handler::assemble(const file_piece& piece, std::string_view url) {
    bool completed = false;
    for (std::uint64_t position = piece.where.pos(); position < piece.where.end();) {
        const range block = verifier_.block_range(verifier_.block_index(position));
        const file_piece part = piece.part(range::intersection(piece.where, block));
        if (const std::optional<simple_data_receiver> whole = repair_.receive(block, part, url)) {
            check_block(*whole);
            completed = true;
        }
        position = block.end();
    }
    return completed;
}

void data_file_handler::check_block(const simple_data_receiver& receiver) {
    const range block = receiver.block();
    const std::uint32_t index = verifier_.block_index(block.pos());
    const content_id bcid = sha1_buffer(receiver.content().data, block.length());
    if (const auto status = origin_.note_block(receiver.url(), index, bcid))
        engine_.post_origin_status(*status);

    if (!verifier_.is_acceptable(index, bcid)) {
        mark_missing(block);
        return engine_.post_blocks_checked({{index, false, {receiver.url()}}});
    }
    if (!get_verified_ranges().contains(block)) {
        // The cache would keep unchecked bytes that it has of the block.
        if (stored().intersects(block)) discard_ranges(block);
        if (store(receiver.content(), receiver.url()).ranges().empty()) return;
        verifier_.accept(index, bcid);
    }
    engine_.post_blocks_checked({{index, true}});
}

void data_file_handler::flush() {
    if (saver_) buffer_->transfer().flush();
}

void data_file_handler::check_completion() {
    if (!saver_) return engine_.post_writes_done();
    awaited_ = stored();
    flush();
    report_progress();
}

bool data_file_handler::is_complete() const {
    const std::uint64_t size = verifier_.file_size();
    if (!saver_ || (size == 0 && !size_settled_)) return false;
    return covers_file(record_.ranges.downloaded, size) && covers_file(get_verified_ranges(), size);
}

void data_file_handler::size_changed() {
    const std::uint64_t size = file_.get_file_size();
    if (size == verifier_.file_size()) return;
    size_settled_ = complete_reported_ = false;
    remove_receivers([](const simple_data_receiver&) { return true; }); // the last block is another one now
    if (size != 0) discard_ranges(parts_within(stored(), range::between(size, range::open)));
    buffer_->transfer().set_size(size);
    verifier_.set_file_size(size);
    advance_later();
}

void data_file_handler::size_settled() {
    size_changed();
    size_settled_ = true;
    // The data file holds no more than what was written, so it needs no resizing.
    if (saver_) record_.file_size = verifier_.file_size();
    advance_later();
}

void data_file_handler::set_block_size(std::uint32_t block_size) {
    if (block_size == record_.block_size()) return;
    complete_reported_ = false;
    remove_receivers([](const simple_data_receiver&) { return true; });
    verifier_.start_over(block_size);
    advance_later();
}

void data_file_handler::check_against_hub() {
    if (!record_.calculator.get_bcids().empty()) engine_.post_blocks_checked(check_calculated());
    report_progress();
}

void data_file_handler::discard_hub_bcids() {
    verifier_.discard_hub_bcids();
    advance_later();
}

void data_file_handler::discard_ranges(const range_queue& ranges) {
    const range_queue dropped = parts_within(stored(), ranges);
    verifier_.forget(dropped);
    for (auto& [url, delivered] : delivered_) delivered.remove_ranges(dropped.ranges());
    record_.ranges.subtract_all(dropped);
    file_.remove_received(ranges);
    if (dropped.ranges().empty()) return;

    complete_reported_ = false;
    if (awaited_) awaited_->subtract(dropped);
    if (saver_) saver_->save_now();
    buffer_->drop_ranges(dropped);
    assert_nested_sets();
    advance_later();
}

bool data_file_handler::accept_failed_block(std::uint32_t index) {
    const bool accepted = verifier_.accept_failed_block(index);
    if (accepted) advance_later();
    return accepted;
}

void data_file_handler::drop_unverified(const std::vector<std::string>& urls) {
    range_queue dropped;
    for (const std::string& url : urls)
        if (const auto source = delivered_.find(url); source != delivered_.end())
            dropped.unite(source->second);
    dropped.subtract(get_verified_ranges());
    discard_ranges(dropped);
    remove_receivers(
        [&](const simple_data_receiver& receiver) { return std::ranges::count(urls, receiver.url()) != 0; });
}

void data_file_handler::keep_only_url(std::string_view url) {
    range_queue foreign;
    for (const auto& [source, delivered] : delivered_)
        if (source != url) foreign.unite(delivered);
    discard_ranges(foreign);
    std::erase_if(delivered_, [&](const auto& entry) { return entry.first != url; });
    record_.ranges.keep_only(url);
    remove_receivers([&](const simple_data_receiver& receiver) { return receiver.url() != url; });

    complete_reported_ = false;
    verifier_.start_over(record_.block_size());
    advance_later();
}

void data_file_handler::remove_receivers(const block_repair::receiver_test& test) {
    mark_missing(repair_.remove_if(test));
}

void data_file_handler::settle_receivers() {
    const range_queue assembled = repair_.received();
    for (const simple_data_receiver& best : repair_.take_best())
        for (const range& r : best.received().ranges())
            verifier_.add_stored(store(best.content().part(r), best.url()));
    mark_missing(assembled);
    advance_later();
}

// Has the ranges fetched again, unless they are stored.
void data_file_handler::mark_missing(range_queue ranges) {
    ranges.remove_ranges(parts_within(stored(), ranges).ranges());
    file_.remove_received(ranges);
}

// Walks through all ranges, so call it only where that is little beside the rest.
void data_file_handler::assert_nested_sets() const {
    debug_assert(stored().contains(record_.ranges.downloaded));
    debug_assert(stored().contains(get_verified_ranges()));
    debug_assert(file_.get_received().contains(stored()));
}

void data_file_handler::on_written(const range_queue& ranges) {
    const range_queue written = parts_within(stored(), ranges);
    if (!written.ranges().empty()) {
        for (const auto& [url, delivered] : delivered_)
            if (const range_queue part = parts_within(delivered, written); !part.ranges().empty())
                record_.ranges.range_map(url).add_ranges(part.ranges());
        record_.ranges.downloaded.add_ranges(written.ranges());
        if (saver_) saver_->save_later(written.total_length());
        assert_nested_sets();
    }
    report_progress();
}

void data_file_handler::on_write_failed(std::uint32_t error) {
    platform::write_debug_text(plugin_support::with_error_code("cannot write " + record_.data_path, error));
    engine_.post_file_result(file_operation::write_file, error_cannot_write);
}

void data_file_handler::on_calculation_failed() {
    if (!was_released_) {
        platform::write_debug_text("cannot read back a block of " + record_.data_path);
        return engine_.post_file_result(file_operation::read_file, error_cannot_read);
    }
    // The block is still queued. Only a read that was started on the open file can really fail.
    if (!saver_) return;
    was_released_ = false;
    advance_later();
}

void data_file_handler::on_calculated() {
    block_check_record checks = check_calculated();
    if (saver_) saver_->save_later();
    if (!is_complete()) engine_.post_blocks_checked(std::move(checks));
    report_progress();
}

block_check_record data_file_handler::check_calculated() {
    const auto [matched, mismatched] = verifier_.check_calculated();
    block_check_record checks;
    for (const auto& [index, bcid] : matched) checks.push_back({index, true});
    for (const auto& [index, bcid] : mismatched) {
        block_check& failed = checks.emplace_back(index, false);
        for (const auto& [url, delivered] : delivered_)
            if (delivered.intersects(verifier_.block_range(index))) failed.urls.push_back(url);
        complete_reported_ = false;
    }
    std::ranges::sort(checks, {}, &block_check::block);
    return checks;
}

// Does the work that the stored bytes allow: hashes blocks, and writes the rest of a file that is all there.
void data_file_handler::advance() {
    verifier_.calculate();
    if (size_settled_ || file_.is_complete()) flush();
    report_progress();
}

// For changes that the engine may follow with others, such as a reset: a message_complete posted in between
// could not be taken back.
void data_file_handler::advance_later() {
    post_message(0, 0, 0);
}

void data_file_handler::report_progress() {
    if (!complete_reported_ && is_complete()) {
        complete_reported_ = true;
        engine_.post_complete();
    }
    if (awaited_ && record_.ranges.downloaded.contains(*awaited_)) {
        awaited_.reset();
        engine_.post_writes_done();
    }
}

} // namespace ferrant
