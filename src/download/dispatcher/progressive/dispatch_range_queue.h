#pragma once

#include "plugin_support/ranges/range_queue.h"

#include <map>

namespace wendle {

class progressive_pipe;

// A part of the bytes that a job needs.
struct range_entry {
    plugin_support::range r;
    progressive_pipe* ptr = nullptr;    // the pipe that is to deliver it
    progressive_pipe* helper = nullptr; // a second one that fetches the same bytes
    bool is_correction = false;         // a block that has failed its check; it is only handed out whole
};

// The bytes that a job needs, in file order, each with the pipe that is to deliver it. Entries do not
// overlap, and none is empty. They are handed out in play order: from the play position to the end of the
// job, and then from its start up to that position.
class dispatch_range_queue {
public:
    using iterator = std::map<std::uint64_t, range_entry>::iterator; // by position

    dispatch_range_queue() = default;
    // Takes the needed bytes inside the job, and the blocks that begin there. The two do not overlap.
    dispatch_range_queue(plugin_support::range job, const plugin_support::range_queue& needed,
                         const plugin_support::range_list& corrections);

    bool is_empty() const { return entries_.empty(); }
    std::uint64_t total_length() const;
    std::uint64_t end_position() const; // of the last entry in file order; 0 if there is none
    iterator end() { return entries_.end(); }
    // Returns the entry that holds the byte at `pos`, or the end.
    iterator find(std::uint64_t pos);
    // Returns the first entry that ends behind `pos`, or if there is none the first of all.
    iterator first_from(std::uint64_t pos);
    // Gives a part of an entry to a pipe, or to none, and returns it. What is left around it keeps its pipe.
    iterator assign(iterator entry, plugin_support::range part, progressive_pipe* pipe);

    // Sets the play position. If it lies in an entry that no pipe has, that is split there.
    void set_allocate_begin(std::uint64_t pos);
    iterator first() { return entries_.find(allocate_begin_); } // in play order
    // Returns how far `pos` lies behind the start of the first entry.
    std::uint64_t distance(std::uint64_t pos) const;

private:
    friend class sequential_range_iterator;

    iterator split(iterator entry, std::uint64_t pos);
    bool has_overlapping_or_empty_entries() const;

    plugin_support::range job_;
    std::map<std::uint64_t, range_entry> entries_;
    std::uint64_t allocate_begin_ = 0; // the position of the first entry in play order
};

// Visits each entry once, in play order. Entries may be split meanwhile.
class sequential_range_iterator {
public:
    explicit sequential_range_iterator(dispatch_range_queue& queue)
        : queue_(queue), first_(queue.first()), current_(first_), has_wrapped_(queue.is_empty()) {}

    bool is_end() const { return has_wrapped_ && current_ == first_; }
    void next();

    dispatch_range_queue::iterator get() const { return current_; }
    range_entry& operator*() const { return current_->second; }
    range_entry* operator->() const { return &current_->second; }

private:
    dispatch_range_queue& queue_;
    const dispatch_range_queue::iterator first_;
    dispatch_range_queue::iterator current_;
    bool has_wrapped_;
};

} // namespace wendle
