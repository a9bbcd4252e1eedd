#pragma once

#include "download/pipes/server_res_store.h"
#include "download/tasks/data_file/data_file_manager.h"
#include "download/tasks/engine/dispatcher_bridge.h"
#include "download/tasks/engine/p2sp_task_info.h"
#include "interfaces/dispatcher/error_correct.h"

namespace ferrant {

// Decides how the blocks that have failed their check are fetched again: from whom, how often, and when a
// task must rather trust one source alone, or fail. The dispatcher asks it through IErrorCorrect. Frame
// thread only.
//
// How far the hub's BCIDs are believed depends on their GCID level. At 100 a source that delivers a wrong
// block lies, and the block is fetched from the others. At 90 the same holds for all but the origin, whose
// copies are first compared: if they are equal, its bytes count and the BCIDs do not. Below that, one wrong
// block from servers is enough to go on with a single one.
class correct_error_manager {
public:
    enum class verdict {
        nothing,
        correcting,        // the blocks are fetched again
        testing_origin,    // the origin's copies of a block are to be compared
        using_origin_only, // all other sources are gone
        using_mirror_only, // all sources but one mirror are gone
        hopeless,          // the task must fail
    };
    struct judgement {
        verdict result = verdict::nothing;
        std::uint32_t failed_blocks = 0;                                     // that are being corrected
        std::vector<std::pair<std::uint32_t, std::vector<std::string>>> log; // each block with its sources
    };
    enum class origin_test { not_started, running, stable, unstable };

    correct_error_manager(p2sp_task_info& task, data_file_manager& files, server_res_store& store);

    // Set while the task has one; null afterwards.
    void set_dispatcher(const dispatcher_bridge* dispatcher) { dispatcher_ = dispatcher; }

    // What the files and the engine report.
    judgement on_error_blocks(const block_check_record& checks);
    void set_origin_status(std::int32_t status); // see origin_status
    // The origin has failed. If blocks wait for it alone, goes on with the best mirror and returns
    // using_mirror_only.
    verdict check_held_entries();
    void reset_held_entries(); // the origin test has come to nothing
    void clear_entries();      // the file starts over
    // Takes resources out of the download that the client has named.
    void discard_resources(const std::vector<com_ptr<IResource>>& resources);
    // Makes a resource the only one, and drops what all others have delivered.
    void switch_origin(IResource& resource);

    // Returns the source that a task goes on with when it cannot tell who lies: the origin if it has
    // delivered anything, else the one that has delivered the most. Returns null if all have failed.
    server_resource* source_to_trust() const;
    // Returns false if a block needs correction and no source is left for it.
    bool can_continue() const;
    origin_test get_origin_test() const { return test_; }
    std::uint32_t failed_checks() const { return failed_checks_; }
    bool is_tolerated() const { return is_tolerated_; } // the one failed check of a complete media file

    // For the dispatcher.
    range_list get_correcting_ranges() const;
    bool may_correct(range block, IDataPipe& pipe) const;
    std::vector<source_ranges> get_correct_process_info(range block) const {
        return files_.collect_source_ranges(block);
    }

private:
    using resource_list = std::vector<com_ptr<IResource>>;
    using resources_by_text = std::map<std::string, com_ptr<IResource>, std::less<>>;

    // A block under correction. The files hold its range, so each source's copy is checked apart.
    struct entry {
        enum class sources { all, servers, origin };

        std::uint32_t failures = 0;
        sources allowed = sources::all;
        resource_list blamed; // have delivered the whole block, wrong
    };
    enum class decision { correct, test_origin, trust_one_source, give_up };

    // The decisions about one more failure of a block.
    decision judge(const block_check& check, const resources_by_text& current, judgement& result);
    decision judge_suppliers(std::uint32_t block, entry& failed, const resource_list& suppliers);
    decision judge_origin(std::uint32_t block, entry& failed);
    void count_error(const com_ptr<IResource>& supplier);

    // What follows from them.
    entry& begin_correction(std::uint32_t block);
    bool end_correction(std::uint32_t block);
    verdict settle_on(server_resource& source);
    void keep_only(IResource& resource);
    void withdraw_others(IResource& kept);
    verdict give_up(const range_queue& wrong);
    bool tolerate();
    void remove_from_task(const resource_list& resources);

    resource_list current_resources() const;
    server_resource* usable_origin() const;
    std::uint64_t bytes_from(const server_resource& source) const;
    bool is_task_origin(const IResource& resource) const;
    bool is_candidate(const entry& block, IResource& resource) const;
    std::int32_t gcid_level() const { return files_.record().hub_bcids.get_gcid_level(); }
    std::uint32_t max_correct_count() const;

    p2sp_task_info& task_;
    data_file_manager& files_;
    server_res_store& store_;
    const dispatcher_bridge* dispatcher_ = nullptr;

    const std::uint32_t max_server_correct_count_;
    const std::uint32_t max_p2p_correct_count_;
    const std::uint32_t max_server_error_blocks_;
    const std::uint32_t max_p2p_error_blocks_;

    std::map<std::uint32_t, entry> entries_; // by block index
    resource_list discarded_;                // all sources that were ever taken out; they correct nothing
    origin_test test_ = origin_test::not_started;
    std::uint32_t tested_block_ = 0; // while the test is running
    std::uint32_t failed_checks_ = 0;
    bool is_tolerated_ = false;
    bool has_settled_ = false; // on one source, whose bytes are no longer checked
};

} // namespace ferrant
