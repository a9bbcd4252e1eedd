/*
 * Keeps the state of a download that is checked block by block: which bytes are missing, which
 * blocks failed their check and which sources are to blame. Bytes enter through receive, which
 * cuts them at block borders and passes each part to store, or to assemble once the block is held.
 * A held block counts as missing in full until one source has delivered all of it correctly. The
 * queries at the end read this state for a dispatcher.
 */
#include "simulated_file.h"

namespace wendle {

using plugin_support::range;
using plugin_support::range_list;
using plugin_support::range_queue;

// Must not be reached with a block size of 0, by which it would divide; receive returns earlier
// then and leaves blocks_ empty. With 100 bytes in blocks of 30, position 95 gives 90 to 100.
range simulated_file::block_at(std::uint64_t pos) const {
    const std::uint64_t begin = pos - pos % block_size_;
    return range::between(begin, std::min(begin + block_size_, size_));
}

range_queue simulated_file::receive(range bytes, int source, std::uint32_t lies_every) {
    received_ += bytes.length();
    if (block_size_ == 0) {
        missing_.remove_range(bytes);
        return {};
    }
    range_queue changed;
    for (std::uint64_t pos = bytes.pos(); pos < bytes.end();) {
        const range block = block_at(pos);
        const range part = range::intersection(block, bytes);
        // Blocks count from 0, so with lies_every at 3 blocks 0, 3 and 6 are wrong.
        const bool wrong = lies_every != 0 && block.pos() / block_size_ % lies_every == 0;
        if (blocks_[block.pos()].held ? assemble(part, block, source, wrong)
                                      : store(part, block, source, wrong))
            changed.add_range(block);
        pos = block.end();
    }
    return changed;
}

bool simulated_file::store(range part, range block, int source, bool wrong) {
    if (!missing_.intersects(part)) return false;
    missing_.remove_range(part);
    block_state& state = blocks_[block.pos()];
    state.writers.insert(source);
    if (wrong) wrong_.insert(block.pos());
    if (missing_.intersects(block) || !wrong_.contains(block.pos())) return false;

    missing_.add_range(block);
    state.held = true;
    // Of two or more writers it is unknown which one lied, so none is blamed.
    if (state.writers.size() == 1) blame(state, source);
    return true;
}

bool simulated_file::assemble(range part, range block, int source, bool wrong) {
    block_state& state = blocks_[block.pos()];
    state.delivered[source].add_range(part);
    if (!state.delivered[source].contains(block)) return false;
    state.delivered.erase(source);
    if (wrong) {
        blame(state, source);
    } else {
        missing_.remove_range(block);
        // Drops the hold, the blame and the parts of other sources; the counts in errors_ stay.
        state = {.writers = {source}};
        wrong_.erase(block.pos());
    }
    return true;
}

void simulated_file::blame(block_state& state, int source) {
    state.blamed.insert(source);
    ++errors_[source];
}

range_list simulated_file::wrong_blocks() const {
    range_list held;
    for (const auto& [pos, state] : blocks_)
        if (state.held) held.push_back(block_at(pos));
    return held;
}

bool simulated_file::may_correct(range block, int source) const {
    const auto state = blocks_.find(block.pos());
    return state != blocks_.end() && state->second.held && !state->second.blamed.contains(source);
}

// The block must have received bytes before, or at() throws.
std::vector<delivery> simulated_file::deliveries(range block) const {
    std::vector<delivery> found;
    for (const auto& [source, ranges] : blocks_.at(block.pos()).delivered)
        found.push_back({std::to_string(source), ranges});
    return found;
}

} // namespace wendle
