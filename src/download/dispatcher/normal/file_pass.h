#pragma once

#include "download/dispatcher/normal/dispatch_plan.h"
#include "download/dispatcher/normal/peer_steps.h"
#include "download/dispatcher/normal/segment_map.h"

namespace wendle {

// One pass over a file of known size. The steps run in the order of their urgency, and each finds work for
// those pipes that the steps before it have left idle.
class file_pass {
public:
    // Lists each pipe in the map, if it is doing useful work, or as idle. The task has at least one pipe and
    // no ranges beyond the file, and it and the rules must outlive the pass.
    file_pass(const pass_inputs& task, const pass_rules& rules);

    // Each finds work in what is missing: for the pipes of one server, or for any.
    void serve_one_source();
    void serve_several_sources();
    // Has the remaining pipes fetch what others are fetching.
    void overlap();

    // Returns the pipes' new ranges as the map has them now.
    std::vector<assignment> assignments() const;

private:
    void place_pipe(const pipe_snapshot& pipe);
    void read_on();
    void serve_peers_first();

    bool has_missing_bytes(const plugin_support::range_queue& ranges) const;
    // Returns true if an idle server that has the whole file could take a part of what others are fetching,
    // instead of doing it too. One that has just named a smaller size may be left without such a part.
    bool can_still_divide() const;
    plugin_support::range_queue urgent_ranges() const;
    // Returns how many pipes of a kind may fetch the same bytes.
    std::size_t overlap_limit(bool peers) const;
    // Returns the range without the downloaded bytes at its end, to which it led when they were missing.
    plugin_support::range_queue up_to_last_missing(plugin_support::range bytes) const;

    const pass_inputs& task_;
    const pass_rules& rules_;
    const std::uint32_t typical_speed_; // bytes per second, for pipes that have not been measured
    const peer_rules peer_rules_;
    const plugin_support::range_queue error_set_;
    segment_map map_;
    pipe_list servers_; // idle
    peer_lists peers_;
};

} // namespace wendle
