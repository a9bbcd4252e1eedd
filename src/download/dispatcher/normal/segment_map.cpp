/*
 * Keeps the file as a map of adjoining segments, keyed by their start. Edits of a given range go
 * through isolate, which splits at both ends and then changes whole segments, so that no byte
 * outside the range is touched. The lookups rely on there being no gaps: the segment before the
 * next higher key holds the position sought.
 */
#include "download/dispatcher/normal/segment_map.h"

#include "plugin_support/base/assertion.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_queue;

segment_map::segment_map(std::uint64_t file_size, const range_queue& undownloaded) : file_size_(file_size) {
    // `mapped` is the end of what is covered so far, so the missing ranges must come in ascending
    // order. A file of 100 bytes that lacks 20 to 50 yields the segments 0 to 20, 20 to 50 and 50
    // to 100, of which the middle one is missing.
    std::uint64_t mapped = 0;
    const auto append_up_to = [&](std::uint64_t end, bool downloaded) {
        vorhelm_assert(mapped <= end && end <= file_size);
        if (end == mapped) return;
        segments_.emplace_hint(segments_.end(), mapped, segment{range::between(mapped, end), downloaded});
        mapped = end;
    };
    for (const range& missing : undownloaded.ranges()) {
        append_up_to(missing.pos(), true);
        append_up_to(missing.end(), false);
    }
    append_up_to(file_size, true);
}

segment_map::container::const_iterator segment_map::holding(std::uint64_t pos) const {
    return pos < file_size_ ? std::prev(segments_.upper_bound(pos)) : segments_.end();
}

segment_map::container::iterator segment_map::split_at(std::uint64_t pos) {
    vorhelm_assert(pos <= file_size_);
    const auto next = segments_.lower_bound(pos);
    // If a segment starts here already, a split would leave an empty one.
    if (pos == file_size_ || (next != segments_.end() && next->first == pos)) return next;

    // The new segment copies the state and the pipes of the old one, which keeps its key because
    // only its end moves.
    segment& front = std::prev(next)->second;
    segment back = front;
    back.bytes = range::between(pos, front.bytes.end());
    front.bytes = range::between(front.bytes.pos(), pos);
    return segments_.emplace_hint(next, pos, std::move(back));
}

auto segment_map::isolate(range bytes) {
    debug_assert(bytes.pos() <= bytes.end());
    // `first` stays valid through the second split, since inserting into a std::map moves no
    // elements.
    const auto first = split_at(bytes.pos());
    return std::views::values(std::ranges::subrange(first, split_at(bytes.end())));
}

void segment_map::mark_error(range bytes) {
    for (segment& part : isolate(bytes)) part.in_error = true;
}

void segment_map::assign_sole(range bytes, const pipe_snapshot* pipe) {
    for (segment& part : isolate(bytes)) part.pipes.assign(1, pipe);
}

void segment_map::add_pipe_to_range(range bytes, const pipe_snapshot* pipe) {
    for (segment& part : isolate(bytes)) {
        debug_assert(!part.lists(pipe));
        part.pipes.push_back(pipe);
    }
}

void segment_map::remove_pipe_from_range(range bytes, const pipe_snapshot* pipe) {
    // The ranges are collected before any split, because splitting adds segments to the map that
    // is being walked. Taking a pipe out of 30 to 60 in a segment from 0 to 100 leaves three
    // segments.
    plugin_support::range_list listed;
    for (const segment& each : overlapping(bytes))
        if (each.lists(pipe)) listed.push_back(range::intersection(each.bytes, bytes));
    for (const range& fetched : listed)
        for (segment& part : isolate(fetched)) std::erase(part.pipes, pipe);
}

void segment_map::remove_pipe(const pipe_snapshot* pipe) {
    for (segment& each : std::views::values(segments_)) std::erase(each.pipes, pipe);
}

void segment_map::extend_lone_pipes() {
    for (segment& lone : std::views::values(segments_)) {
        if (!lone.is_wanted() || lone.pipes.size() != 1) continue;
        const pipe_snapshot& pipe = *lone.pipes.front();
        if (pipe.is_peer || !pipe.can_take_work()) continue;
        // Reading on must stop where the source's first range ends, or at the end of the file.
        const std::uint64_t reach = std::min(pipe.first_own_range().end(), file_size_);
        while (lone.bytes.end() < reach) {
            // This finds a segment each time, because the end of one below the file's size is the
            // start of the next.
            const auto next = segments_.find(lone.bytes.end());
            if (!next->second.is_free()) break;
            // The split shortens `next` in place, so its end is read again below. If the lone
            // segment ends at 10, the free one at 100 and the reach is 60, the joined segment ends
            // at 60 and the rest stays free.
            if (reach < next->second.bytes.end()) split_at(reach);
            lone.bytes = range::between(lone.bytes.pos(), next->second.bytes.end());
            segments_.erase(next);
        }
    }
}

bool segment_map::lists(const pipe_snapshot* pipe) const {
    return std::ranges::any_of(segments(), [pipe](const segment& each) { return each.lists(pipe); });
}

// An empty map passes only for a file of size 0.
bool segment_map::covers_file_in_order() const {
    std::uint64_t covered = 0;
    for (const auto& [pos, each] : segments_) {
        if (pos != covered || each.bytes.pos() != pos || each.bytes.length() == 0) return false;
        covered = each.bytes.end();
    }
    return covered == file_size_;
}

std::map<const pipe_snapshot*, range_queue> segment_map::ranges_by_pipe() const {
    debug_assert(covers_file_in_order());
    // Pipes that no segment lists have no entry here, not an empty one.
    std::map<const pipe_snapshot*, range_queue> result;
    for (const segment& each : segments())
        for (const pipe_snapshot* pipe : each.pipes) result[pipe].add_range(each.bytes);
    return result;
}

} // namespace wendle
