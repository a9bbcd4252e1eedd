/*
 * Keeps the pages of one unit and tracks which bytes are valid, which of those a cached page still
 * lacks, and which a failed write has lost. Client data comes in through store and leaves through
 * copy_out, while load, begin_write and end_write connect the pages with the file. Valid bytes
 * that a cached page lacks are its rest ranges, and a dirty page is blocked until they have been
 * loaded. The list that a page is in follows from state_of, so a change to a flag, a rest range,
 * the path or the pin must be followed by an update of the states.
 */
#include "download/cache/file_io_unit.h"

#include "platform/threads/clock.h"
#include "plugin_support/base/assertion.h"

#include <cstring>
#include <limits>

namespace brundle {
namespace {

constexpr std::uint64_t max_file_size = std::numeric_limits<std::int64_t>::max();
constexpr range any_file{0, max_file_size};

// Returns the page's memory for a change. A write that is under way keeps the old contents.
page_memory& own_memory(data_record& page) {
    if (page.memory.use_count() > 1) page.memory = std::make_shared<page_memory>(*page.memory);
    return *page.memory;
}

} // namespace

file_io_unit::file_io_unit(unit_id id, IFileIoSystemEvents* sink, std::uint64_t file_size,
                           data_record_repository& records, const file_factory& files)
    : id_(id), sink_(sink), records_(records), file_(files), file_size_(file_size) {}

file_io_unit::~file_io_unit() {
    // The repository asserts at its end that its lists are empty, so the pages must be given back
    // here.
    for (const auto& [index, page] : data_map_) records_.destroy(page);
}

bool file_io_unit::is_complete() const {
    return file_size_ != 0 && valid_.contains(range(0, file_size_));
}

range file_io_unit::clip(range bytes) const {
    // With a size of 1000, 300 bytes at 900 become 100 bytes at 900, and a range at 1200 becomes
    // an empty one at 1000. The length is compared with what is left, so an open-ended range
    // cannot overflow.
    const std::uint64_t limit = file_size_ != 0 ? std::min(file_size_, max_file_size) : max_file_size;
    const std::uint64_t begin = std::min(bytes.pos(), limit);
    return {begin, std::min(bytes.length(), limit - begin)};
}

// Checks.

void file_io_unit::check_pages(range bytes) const {
    debug_assert(are_in_the_lists_of_their_states(bytes));
    debug_assert(are_rest_ranges_cached_and_valid(bytes));
    debug_assert(clip(valid_.span()) == valid_.span());
}

bool file_io_unit::are_all_cached(range pages) const {
    return std::ranges::distance(cached_pages(pages)) ==
           static_cast<std::ptrdiff_t>(end_page(pages) - first_page(pages));
}

bool file_io_unit::are_in_the_lists_of_their_states(range pages) const {
    return std::ranges::all_of(cached_pages(pages), [this](const auto& page) {
        return page.second->state() == state_of(*page.second);
    });
}

bool file_io_unit::are_rest_ranges_cached_and_valid(range pages) const {
    const auto rests =
        std::ranges::subrange(rest_.lower_bound(first_page(pages)), rest_.lower_bound(end_page(pages)));
    return std::ranges::all_of(rests, [this](const auto& rest) {
        return data_map_.contains(rest.first) && page_bytes(rest.first).is_contain(rest.second.span()) &&
               valid_.contains(rest.second);
    });
}

// The page map.

// Calls the action for each cached page that the range touches. The action may erase its page.
template <class Action>
void file_io_unit::for_each_page(range bytes, Action action) {
    const page_index end = end_page(bytes);
    // The iterator moves on before the action runs, because erasing a map element leaves the other
    // iterators valid.
    for (auto page = data_map_.lower_bound(first_page(bytes)); page != data_map_.end() && page->first < end;)
        action(page++);
}

auto file_io_unit::insert(page_iterator hint, page_index index, shared_page memory) -> page_iterator {
    return data_map_.emplace_hint(hint, index, records_.create(id_, index, std::move(memory)));
}

// The hint is the first page that is not before the index. What is valid of a new page becomes its rest.
auto file_io_unit::find_or_create(page_iterator hint, page_index index) -> page_iterator {
    debug_assert(hint == data_map_.lower_bound(index));
    if (hint != data_map_.end() && hint->first == index) return hint;
    const auto page = insert(hint, index, std::make_shared<page_memory>());
    // Such a page is made for data to be written, not for a reader, so it need not be consumed
    // before its release.
    page->second->on_disk = true;
    const range_queue known = parts_in(valid_, page_bytes(index));
    for (const range& piece : known.ranges()) add_rest(index, piece);
    return page;
}

void file_io_unit::erase(page_iterator page) {
    vorhelm_assert(!page->second->writing);
    // Rest ranges go with the page; one left behind would ask for bytes that have nowhere to go.
    remove_rest(page->first, page_bytes(page->first));
    records_.destroy(page->second);
    data_map_.erase(page);
}

bool file_io_unit::is_idle(const data_record& page) const {
    return !page.writing && !rest_.contains(page.index);
}

page_state file_io_unit::state_of(const data_record& page) const {
    using enum page_state;
    if (!page.dirty) return is_idle(page) && !pinned_ && (page.on_disk || page.consumed) ? releasable : kept;
    // The order matters: a page in a write or with rest ranges is blocked even if a flush is due,
    // and becomes due once that has passed.
    if (!is_idle(page) || !file_.has_path()) return blocked;
    if (page.flush_due) return due;
    return is_wholly_valid(page.index) ? ready : partial;
}

void file_io_unit::update_states(range bytes) {
    for_each_page(bytes, [&](page_iterator page) { update_state(page); });
}

// The file.

void file_io_unit::attach_file(file_options file, const range_queue& held) {
    file_.assign(std::move(file));
    // Bytes that are held from now on come from the file, and win over cached data in the same
    // place.
    const range_queue known = parts_in(held, clip(any_file));
    valid_.unite(known);
    lost_.subtract(known);
    for (const range& piece : known.ranges()) {
        for_each_page(piece, [&](page_iterator page) {
            data_record& record = *page->second;
            const bool replaced = piece.is_contain(clip(page_bytes(record.index)));
            if (replaced && !record.writing) return erase(page);
            // The write still uses this page, so it stays, and its contents are reloaded like
            // those of a partly held page.
            if (replaced) record.dirty = record.flush_due = false;
            add_rest(record.index, range::intersection(piece, page_bytes(record.index)));
        });
    }
    cache_edge_pages(known);
    update_states(any_file);
    check_pages(any_file);
}

void file_io_unit::detach_file() {
    file_.assign({});
    update_states(any_file);
}

void file_io_unit::set_size(std::uint64_t file_size) {
    // Valid bytes may lie beyond the new size until the caller discards them, so check_pages is
    // not called here.
    file_size_ = file_size;
    update_states(any_file);
}

void file_io_unit::set_pinned(bool pinned) {
    pinned_ = pinned;
    update_states(any_file);
}

// Data from and for clients.

void file_io_unit::store(range bytes, const char* data) {
    const range inside = clip(bytes);
    if (inside.length() == 0) return;
    range_queue gaps;
    // Only bytes that are not valid yet are taken, so valid data is not overwritten.
    valid_.gaps_in(inside, gaps);
    for (const range& gap : gaps.ranges()) {
        auto page = data_map_.lower_bound(first_page(gap));
        for (page_index index = first_page(gap); index < end_page(gap); ++index, ++page) {
            page = find_or_create(page, index);
            const range piece = range::intersection(gap, page_bytes(index));
            // For 300 bytes at 100, of which 100 to 250 are valid already, the gap starts at 250
            // and is copied from data + 150.
            std::memcpy(own_memory(*page->second).at(piece.pos()), data + (piece.pos() - bytes.pos()),
                        piece.length());
            page->second->dirty = true;
            update_state(page); // memory may run out before the last page
        }
    }
    // The valid ranges grow only now: find_or_create takes valid bytes for contents of the file,
    // and would otherwise queue reads for the very bytes being stored.
    valid_.add_range(inside);
    update_states(inside);
    check_pages(inside);
}

void file_io_unit::discard(const range_queue& ranges) {
    range_queue hit;
    valid_.intersect_to(ranges, hit);
    valid_.subtract(hit);
    lost_.subtract(hit);
    for (const range& piece : hit.ranges()) {
        for_each_page(piece, [&](page_iterator page) {
            data_record& record = *page->second;
            remove_rest(record.index, piece);
            if (!valid_.intersects(page_bytes(record.index))) {
                if (!record.writing) return erase(page);
                // Nothing valid is left, but the write still needs the page, so end_write will
                // erase it.
                record.dirty = record.flush_due = false;
            }
            update_state(page);
        });
    }
    cache_edge_pages(hit);
    for (const range& piece : hit.ranges()) check_pages(piece);
}

std::optional<std::uint64_t> file_io_unit::copy_out(range bytes, char* buffer) {
    // An empty range, one beyond the file and one with invalid bytes give no value. A valid range
    // whose first page is not cached gives 0 instead.
    if (bytes.length() == 0 || clip(bytes) != bytes || !valid_.contains(bytes)) return std::nullopt;
    std::uint64_t position = bytes.pos();
    auto page = data_map_.find(first_page(bytes));
    for (; position < bytes.end() && page != data_map_.end() && page->first == position / page_size; ++page) {
        const range whole = page_bytes(page->first);
        std::uint64_t end = std::min(bytes.end(), whole.end());
        range absent;
        // Copying ends where the page still waits for a read, so the result may be shorter than
        // asked for.
        if (const auto rest = rest_.find(page->first);
            rest != rest_.end() && rest->second.first_overlap(range::between(position, end), absent))
            end = absent.pos();
        std::memcpy(buffer + (position - bytes.pos()), page->second->memory->at(position), end - position);
        position = end;
        if (end != whole.end()) break;
        page->second->consumed = true;
        update_state(page);
    }
    return position - bytes.pos();
}

// Reads.

void file_io_unit::add_rest(page_index index, range bytes) {
    // The first set keeps what each page still lacks until it arrives, while the second collects
    // ranges whose reads are still to be asked for.
    rest_[index].add_range(bytes);
    new_rest_.add_range(bytes);
}

void file_io_unit::remove_rest(page_index index, range bytes) {
    const auto rest = rest_.find(index);
    if (rest == rest_.end()) return;
    rest->second.remove_range(bytes);
    // The range may span several pages, and the other pages still need their parts.
    new_rest_.remove_range(range::intersection(bytes, page_bytes(index)));
    // An empty entry would keep the page from being idle, since is_idle only looks whether there
    // is one.
    if (rest->second.ranges().empty()) rest_.erase(rest);
}

void file_io_unit::renew_rest_ranges() {
    for (const auto& [index, rest] : rest_) new_rest_.add_ranges(rest.ranges());
}

// Caches the partly valid pages at the ends of the ranges, so that they are loaded before data arrives.
void file_io_unit::cache_edge_pages(const range_queue& ranges) {
    // Pages between the two ends lie wholly inside the range, so it cannot leave them partly
    // valid.
    for (const range& piece : ranges.ranges())
        for (const page_index index : {first_page(piece), end_page(piece) - 1})
            if (valid_.intersects(page_bytes(index)) && !is_wholly_valid(index))
                find_or_create(data_map_.lower_bound(index), index);
}

range_queue file_io_unit::missing_bytes(range bytes) const {
    // Whole pages are asked for, because load caches an absent page only if all its valid bytes
    // have arrived.
    const range pages = whole_pages(clip(bytes));
    range_queue in_memory;
    for (auto page = data_map_.lower_bound(first_page(pages));
         page != data_map_.end() && page->first < end_page(pages); ++page) {
        in_memory.add_range(page_bytes(page->first));
        if (const auto rest = rest_.find(page->first); rest != rest_.end())
            in_memory.remove_ranges(rest->second.ranges());
    }
    range_queue missing = parts_in(valid_, pages);
    missing.subtract(in_memory);
    return missing;
}

void file_io_unit::load(io_request& read) {
    const std::uint32_t now = platform::tick();
    page_index index = read.first;
    for (shared_page& memory : read.pages) {
        auto page = data_map_.lower_bound(index);
        if (page != data_map_.end() && page->first == index) {
            load_rest(page, *memory, read.payload);
            page->second->tick = now;
        } else if (const range_queue known = parts_in(valid_, page_bytes(index));
                   !known.ranges().empty() && read.payload.contains(known)) {
            insert(page, index, std::move(memory))->second->tick = now;
        }
        ++index;
    }
    check_pages(read.bytes());
}

void file_io_unit::load_rest(page_iterator page, const page_memory& source, const range_queue& payload) {
    const auto rest = rest_.find(page->first);
    if (rest == rest_.end()) return;
    // A separate queue is needed: remove_rest changes the page's entry during the loop, and may
    // erase it.
    range_queue arrived = parts_in(payload, page_bytes(page->first));
    arrived.intersect(rest->second);
    for (const range& piece : arrived.ranges()) {
        std::memcpy(own_memory(*page->second).at(piece.pos()), source.at(piece.pos()), piece.length());
        remove_rest(page->first, piece);
    }
    update_state(page);
}

// Writes.

void file_io_unit::request_flush() {
    if (!file_.has_path()) return;
    debug_assert(new_rest_.ranges().empty()); // or a page could wait for a read that nobody has started
    for_each_page(any_file, [&](page_iterator page) {
        if (!page->second->dirty) return;
        // The mark outlasts a blocked state, so the page becomes due when its rest has arrived or
        // its earlier write has ended.
        page->second->flush_due = true;
        update_state(page);
    });
}

void file_io_unit::begin_write(page_index index, io_request& write) {
    const auto page = data_map_.find(index);
    data_record& record = *page->second;
    vorhelm_assert(record.dirty && is_idle(record) && file_.has_path());
    vorhelm_assert(write.unit == id_ && write.continues_with(index));

    const range whole = page_bytes(index);
    range_queue unknown;
    // If only the first 100 bytes of a page are valid, the others are written as zeros, and the
    // payload is at most those 100 bytes.
    valid_.gaps_in(whole, unknown);
    for (const range& gap : unknown.ranges()) std::memset(own_memory(record).at(gap.pos()), 0, gap.length());
    write.payload.add_range(whole);
    write.payload.remove_ranges(unknown.ranges());
    write.payload.remove_ranges(parts_in(lost_, whole).ranges());

    // A hook may change the data, so it gets a copy, and the cached page keeps its contents for
    // readers.
    write.pages.push_back(hook_ ? std::make_shared<page_memory>(*record.memory) : record.memory);
    if (hook_) hook_->OnWritePage(whole.pos(), page_size, write.pages.back()->data());
    // Cleared at the start, so that a store during the write marks the page dirty again and it is
    // written once more.
    record.dirty = record.flush_due = false;
    record.writing = true;
    update_state(page);
}

void file_io_unit::end_write(const io_request& write, io_result::kind outcome) {
    // A failed write does not make its pages dirty again. Its bytes are remembered here, and
    // begin_write leaves them out of later payloads.
    if (outcome == io_result::kind::failed) lost_.add_ranges(write.payload.ranges());
    const std::uint32_t now = platform::tick();
    debug_assert(are_all_cached(write.bytes()));
    for_each_page(write.bytes(), [&](page_iterator page) {
        data_record& record = *page->second;
        const range whole = page_bytes(record.index);
        vorhelm_assert(record.writing);
        record.writing = false;
        // Everything in the page was discarded during the write, and erasing it had to wait until
        // now.
        if (!valid_.intersects(whole)) return erase(page);
        // A page whose payload was dropped in the meantime, for example because a new file holds
        // it, need not be written again.
        if (outcome == io_result::kind::interrupted && write.payload.intersects(whole))
            record.dirty = record.flush_due = true;
        record.on_disk = true;
        record.tick = now;
        update_state(page);
    });
    check_pages(write.bytes());
}

// Releasing pages. Partly valid ones stay: they would have to be read again when more data arrives.

void file_io_unit::release(page_index index) {
    const auto page = data_map_.find(index);
    vorhelm_assert(!page->second->dirty);
    erase(page);
}

template <class Condition>
void file_io_unit::release_if(Condition condition) {
    if (pinned_) return;
    for_each_page(any_file, [&](page_iterator page) {
        const data_record& record = *page->second;
        if (!record.dirty && is_idle(record) && condition(record) && is_wholly_valid(record.index))
            erase(page);
    });
}

void file_io_unit::release_stale(std::uint32_t overdue_ms) {
    check_pages(any_file);
    const std::uint32_t now = platform::tick();
    // Unsigned subtraction survives the wrap of the tick: from 0xFFFFFFF0 to 0x10 it gives 32 ms.
    release_if([&](const data_record& page) { return page.consumed || now - page.tick > overdue_ms; });
}

void file_io_unit::release_flushed() {
    // A page fetched for a reader does not have this flag until it has been through a write, so it
    // stays for that reader.
    release_if([](const data_record& page) { return page.on_disk; });
}

} // namespace brundle
