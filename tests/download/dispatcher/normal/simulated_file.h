#pragma once

#include "download/dispatcher/normal/dispatch_plan.h"

#include <map>
#include <set>

namespace wendle {

// The file of a simulated download. Each whole block is checked, and one that was wrong is fetched again in
// full from a single source, as the task engine has it done. A source is blamed for a wrong block if it
// alone delivered it, and is dropped at its fifth.
class simulated_file {
public:
    // Without a block size nothing is checked.
    explicit simulated_file(std::uint64_t size = 0, std::uint32_t block_size = 0)
        : size_(size), block_size_(block_size), missing_(plugin_support::range(0, size)) {}

    // Marks bytes as present from the start.
    void set_downloaded(const plugin_support::range_queue& bytes) { missing_.subtract(bytes); }
    // Takes bytes from a source, of whose blocks every `lies_every`-th is wrong; 0 for none. Returns the
    // blocks whose state has changed by it.
    plugin_support::range_queue receive(plugin_support::range bytes, int source, std::uint32_t lies_every);

    std::uint64_t size() const { return size_; }
    std::uint32_t block_size() const { return std::max(block_size_, 1u); }
    const plugin_support::range_queue& missing() const { return missing_; }
    bool is_complete() const { return missing_.ranges().empty(); }
    std::uint64_t received_twice() const { return received_ + missing_.total_length() - size_; }

    // What the dispatcher asks.
    plugin_support::range_list wrong_blocks() const;
    bool may_correct(plugin_support::range block, int source) const;
    std::vector<delivery> deliveries(plugin_support::range block) const;
    bool is_dropped(int source) const { return errors_.contains(source) && errors_.at(source) >= 5; }

private:
    struct block_state {
        std::set<int> writers;
        bool held = false; // it was wrong, and must come from one source
        std::set<int> blamed;
        std::map<int, plugin_support::range_queue> delivered; // while it is held, by source
    };

    // Each returns true if the block's state has changed.
    bool store(plugin_support::range part, plugin_support::range block, int source, bool wrong);
    bool assemble(plugin_support::range part, plugin_support::range block, int source, bool wrong);
    void blame(block_state& state, int source);
    plugin_support::range block_at(std::uint64_t pos) const;

    std::uint64_t size_;
    std::uint32_t block_size_;
    plugin_support::range_queue missing_;
    std::uint64_t received_ = 0;
    std::map<std::uint64_t, block_state> blocks_; // by position
    std::set<std::uint64_t> wrong_;               // blocks that hold a wrong byte, while not checked
    std::map<int, int> errors_;                   // by source
};

} // namespace wendle
