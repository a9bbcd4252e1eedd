#pragma once

#include "download/dispatcher/normal/pipe_snapshot.h"

#include <map>
#include <ranges>

namespace wendle {

// A stretch of the file whose bytes are all in the same state.
struct segment {
    plugin_support::range bytes;
    bool downloaded = false;
    bool in_error = false; // it lies in a block under correction
    pipe_list pipes;       // those that fetch it, in the order in which they came

    // Returns true if it is missing and any pipe may fetch it.
    bool is_wanted() const { return !downloaded && !in_error; }
    bool is_free() const { return is_wanted() && pipes.empty(); }
    bool lists(const pipe_snapshot* pipe) const { return std::ranges::find(pipes, pipe) != pipes.end(); }
};

// The working assignment of one dispatch pass: which pipes fetch which bytes of the file.
//
// Invariant: the segments cover the file exactly, in order, and none is empty. An edit splits segments at the
// two ends of its range, which must lie inside the file, and costs O(log n) plus the segments in that range.
// An edit may shorten a segment but leaves references to it valid; only extend_lone_pipes joins segments.
class segment_map {
public:
    // Maps a file of which `undownloaded` is missing. No segment lists a pipe yet.
    segment_map(std::uint64_t file_size, const plugin_support::range_queue& undownloaded);

    void mark_error(plugin_support::range bytes);
    // Makes `pipe` the only one that fetches `bytes`.
    void assign_sole(plugin_support::range bytes, const pipe_snapshot* pipe);
    // Makes `pipe` fetch `bytes`, of which it fetches none yet, beside those that do so already.
    void add_pipe_to_range(plugin_support::range bytes, const pipe_snapshot* pipe);
    // Splits no segment that does not list `pipe`.
    void remove_pipe_from_range(plugin_support::range bytes, const pipe_snapshot* pipe);
    void remove_pipe(const pipe_snapshot* pipe);
    // Joins each wanted segment that lists exactly one pipe, to a server, with the free segments behind it,
    // as far as that pipe's first own range reaches: reading on is cheaper than a new request.
    void extend_lone_pipes();

    // Each returns a view of segments in file order: all, or those that share a byte with `bytes`.
    auto segments() const { return std::views::values(segments_); }
    auto overlapping(plugin_support::range bytes) const {
        const auto end = segments_.lower_bound(bytes.end());
        return std::views::values(
            std::ranges::subrange(bytes.length() == 0 ? end : holding(bytes.pos()), end));
    }

    bool lists(const pipe_snapshot* pipe) const;
    // Returns the bytes of each pipe that some segment lists.
    std::map<const pipe_snapshot*, plugin_support::range_queue> ranges_by_pipe() const;

private:
    using container = std::map<std::uint64_t, segment>; // by position

    // Returns the segment that holds the byte at `pos`, or the end if that is outside the file.
    container::const_iterator holding(std::uint64_t pos) const;
    // Makes a segment start at `pos` and returns it; returns the end for the file's size.
    container::iterator split_at(std::uint64_t pos);
    // Returns a view of the segments that make up `bytes`, after splitting at both ends.
    auto isolate(plugin_support::range bytes);
    bool covers_file_in_order() const;

    std::uint64_t file_size_;
    container segments_;
};

} // namespace wendle
