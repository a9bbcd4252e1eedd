#pragma once

#include "download/cache/data_record.h"
#include "download/cache/io_request.h"
#include "download/cache/unit_file.h"
#include "interfaces/cache/file_io_hook.h"
#include "interfaces/cache/file_io_system_events.h"

#include <map>
#include <optional>

namespace brundle {

// What the cache knows of one file: which bytes are valid, and which pages are in memory. It starts no
// transfer and never calls its sink.
//
// Invariants:
// - The valid bytes of a page that is not cached are on the disk.
// - A cached page holds all its valid bytes but its rest ranges. Those are on the disk, and the page is not
//   written before they have been loaded, since pages are written whole.
// - A page has at most one write under way, and stays cached until that has ended.
// - No byte beyond a known file size is valid.
class file_io_unit {
public:
    file_io_unit(unit_id id, IFileIoSystemEvents* sink, std::uint64_t file_size,
                 data_record_repository& records, const file_factory& files);
    ~file_io_unit();

    unit_id id() const { return id_; }
    IFileIoSystemEvents* sink() const { return sink_; }
    IFileIoHook* hook() const { return hook_.get(); }
    unit_file& file() { return file_; }
    const range_queue& valid_ranges() const { return valid_; }
    // Returns true if the size is known and every byte is valid.
    bool is_complete() const;
    // Returns the part of a range that can lie inside the file.
    range clip(range bytes) const;

    // Gives the unit a file, whose bytes replace what is cached of the ranges that it holds.
    void attach_file(file_options file, const range_queue& held);
    void detach_file();
    // Sets the file size. The caller discards what lies beyond it.
    void set_size(std::uint64_t file_size);
    void set_pinned(bool pinned);
    void set_hook(IFileIoHook* hook) { hook_ = hook; }

    // Copies the bytes that are not valid yet into the pages, and makes them valid.
    void store(range bytes, const char* data);
    void discard(const range_queue& ranges);
    // Copies from the start of the range up to the first byte that is not in memory. Returns the number of
    // bytes copied, or nothing if the range is empty or not wholly valid.
    std::optional<std::uint64_t> copy_out(range bytes, char* buffer);

    // Returns the valid bytes that are not in memory, of all pages that the range touches.
    range_queue missing_bytes(range bytes) const;
    bool has_rest_ranges() const { return !rest_.empty(); }
    // Returns the rest ranges that have arisen since the last call.
    range_queue take_new_rest_ranges() { return std::exchange(new_rest_, {}); }
    // Makes all rest ranges count as new again.
    void renew_rest_ranges();
    // Takes what is still missing from a completed read.
    void load(io_request& read);

    // Marks all dirty pages as due, if there is a file.
    void request_flush();
    // Appends a dirty page that is not blocked to a write of this unit, which it must continue.
    void begin_write(page_index index, io_request& write);
    // Ends the write of a request's pages. After an interruption they are dirty again; after a failure they
    // are clean.
    void end_write(const io_request& write, io_result::kind outcome);

    // Drops a releasable page.
    void release(page_index index);
    // Drops the clean, wholly valid pages that were consumed or are older than `overdue_ms`.
    void release_stale(std::uint32_t overdue_ms);
    // Drops the clean, wholly valid pages that were written.
    void release_flushed();

private:
    using page_map = std::map<page_index, data_record_repository::handle>;
    using page_iterator = page_map::iterator;

    bool is_wholly_valid(page_index index) const { return valid_.contains(clip(page_bytes(index))); }
    bool is_idle(const data_record& page) const;
    page_state state_of(const data_record& page) const;
    // Must follow every change to what state_of reads.
    void update_state(page_iterator page) { records_.set_state(page->second, state_of(*page->second)); }
    void update_states(range bytes);

    // Asserts the invariants that memory shows, for the pages that the range touches.
    void check_pages(range bytes) const;
    auto cached_pages(range bytes) const {
        return std::ranges::subrange(data_map_.lower_bound(first_page(bytes)),
                                     data_map_.lower_bound(end_page(bytes)));
    }
    bool are_all_cached(range pages) const;
    bool are_in_the_lists_of_their_states(range pages) const;
    bool are_rest_ranges_cached_and_valid(range pages) const;

    page_iterator insert(page_iterator hint, page_index index, shared_page memory);
    page_iterator find_or_create(page_iterator hint, page_index index);
    void erase(page_iterator page);
    template <class Action>
    void for_each_page(range bytes, Action action);
    template <class Condition>
    void release_if(Condition condition);

    void add_rest(page_index index, range bytes);
    void remove_rest(page_index index, range bytes);
    void cache_edge_pages(const range_queue& ranges);
    void load_rest(page_iterator page, const page_memory& source, const range_queue& payload);

    const unit_id id_;
    IFileIoSystemEvents* const sink_;
    data_record_repository& records_;
    unit_file file_;
    com_ptr<IFileIoHook> hook_;
    std::uint64_t file_size_; // 0 when unknown
    bool pinned_ = false;

    range_queue valid_;
    page_map data_map_;
    std::map<page_index, range_queue> rest_; // of cached pages; no entry is empty
    range_queue new_rest_;
    // Valid bytes whose write failed. Once their page is released the file's wrong bytes take their place, so
    // no later write of that page may confirm them.
    range_queue lost_;
};

} // namespace brundle
