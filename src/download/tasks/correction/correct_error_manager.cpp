/*
 * Decides what happens after blocks fail their digest check. on_error_blocks takes a batch of
 * results, and judge weighs each failure by who supplied the block and how far the hub's ids are
 * trusted. The outcome is another fetch, a test of the origin, settling on one source or giving
 * up. entries_ holds the blocks under correction, with the sources blamed and the kinds still
 * allowed; discarded_ holds sources that are no longer used. may_correct reads both to tell
 * whether a pipe may fetch a block. Once keep_only has set has_settled_, no further correction
 * begins.
 */
#include "download/tasks/correction/correct_error_manager.h"

#include "plugin_support/base/assertion.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/files/file_types.h"
#include "plugin_support/files/temp_filename.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/ranges/list_setters.h"

namespace ferrant {
namespace {

// The minimum is applied while the value is still signed, because a negative setting would become
// a huge limit in the cast.
std::uint32_t read_limit(std::string_view section, std::string_view key, std::int32_t min) {
    return static_cast<std::uint32_t>(std::max(plugin_support::module_setting.get_int(section, key, 5), min));
}

// This text is the key that links a resource to the URLs in the check results and to the sources
// recorded for the file.
std::string text_of(IResource& resource) {
    std::string text;
    plugin_support::CStringSetter setter(&text);
    resource.GetUrl(&setter);
    return text;
}

bool is_server(IResource& resource) {
    std::int32_t kind = 0;
    resource.GetKind(&kind);
    return kind < first_peer_kind;
}

template <class List, class Item>
bool contains(const List& list, const Item& item) {
    return std::ranges::find(list, item) != list.end();
}

} // namespace

correct_error_manager::correct_error_manager(p2sp_task_info& task, data_file_manager& files,
                                             server_res_store& store)
    : task_(task), files_(files), store_(store),
      max_server_correct_count_(read_limit("corrector", "max_server_correct_count", 1)),
      max_p2p_correct_count_(read_limit("corrector", "max_p2p_correct_count", 1)),
      max_server_error_blocks_(read_limit("resource", "max_server_error_blocks", 0)),
      max_p2p_error_blocks_(read_limit("resource", "max_p2p_error_blocks", 0)) {}

// Judges the whole batch before it discards data or withdraws sources. The early returns skip that
// last stage, since settle_on and give_up deal with the data themselves.
correct_error_manager::judgement correct_error_manager::on_error_blocks(const block_check_record& checks) {
    judgement result;
    const auto failures = std::ranges::count(checks, false, &block_check::verified);
    // Counted even after the task has settled. tolerate relies on this total to know that nothing
    // else has ever failed.
    failed_checks_ += static_cast<std::uint32_t>(failures);
    // A batch without failures still matters while entries exist, because a verified block may end
    // its correction.
    if (has_settled_ || (failures == 0 && entries_.empty())) return result;

    resources_by_text current;
    if (failures != 0)
        for (const com_ptr<IResource>& resource : current_resources())
            current.emplace(text_of(*resource), resource);
    // Marks where this batch's additions to discarded_ begin, so that only these are withdrawn
    // from the task below.
    const std::size_t discarded_before = discarded_.size();
    range_queue wrong, changed;
    bool is_testing = false;
    for (const block_check& check : checks) {
        const range block = files_.block_range(check.block);
        if (files_.is_verified(block)) { // maybe by another copy, after this one has failed
            if (end_correction(check.block)) changed.add_range(block);
            continue;
        }
        if (check.verified) continue; // it was taken back since
        wrong.add_range(block);
        switch (judge(check, current, result)) {
        case decision::correct: ++result.failed_blocks; break;
        case decision::test_origin: is_testing = true; break;
        case decision::trust_one_source:
            // If there is no source to settle on, the case falls through to giving up.
            if (server_resource* const source = source_to_trust()) {
                result.result = settle_on(*source);
                return result;
            }
            [[fallthrough]];
        case decision::give_up: result.result = give_up(wrong); return result;
        }
    }
    // Asked only after all judgements, because each may have blamed or discarded a source or
    // narrowed the allowed kinds, and so removed a block's last candidate.
    if (result.failed_blocks != 0 && !can_continue()) {
        result.result = give_up(wrong);
        return result;
    }
    if (result.failed_blocks != 0) result.result = verdict::correcting;
    // A test takes precedence over plain corrections in the same batch.
    if (is_testing) result.result = verdict::testing_origin;

    // Everything is decided: both calls may come back through the engine.
    files_.discard_ranges(wrong);
    remove_from_task({discarded_.begin() + static_cast<std::ptrdiff_t>(discarded_before), discarded_.end()});
    changed.unite(wrong); // also of blocks that have failed again: other sources may fetch them now
    if (dispatcher_ && !changed.ranges().empty()) dispatcher_->dispatch_ranges(changed);
    return result;
}

// Books one more failure for the block, then lets the suppliers decide. The general failure limit
// applies only if they leave both the decision and the allowed sources as they were.
correct_error_manager::decision
correct_error_manager::judge(const block_check& check, const resources_by_text& current, judgement& result) {
    entry& failed = begin_correction(check.block);
    ++failed.failures;

    resource_list suppliers;
    std::vector<std::string>& logged =
        result.log.emplace_back(check.block, std::vector<std::string>()).second;
    for (const std::string& url : check.urls) {
        const auto supplier = current.find(url);
        // A supplier that has left the task makes this list shorter than the list of URLs, and the
        // comparison below then keeps the remaining ones from being judged for it.
        if (supplier == current.end()) continue;
        suppliers.push_back(supplier->second);
        logged.push_back(url);
    }
    if (suppliers.size() == check.urls.size()) { // else one of them is gone already
        // Only a lone supplier is surely the sender of the wrong bytes. Among several it could be
        // any of them, so none is blamed.
        if (suppliers.size() == 1 && !contains(failed.blamed, suppliers.front()))
            failed.blamed.push_back(suppliers.front());
        const entry::sources allowed_before = failed.allowed;
        const decision next = judge_suppliers(check.block, failed, suppliers);
        // A change of the allowed sources counts as this round's step. With a limit of 5, the
        // fifth failure from a lone peer may narrow the block to servers; going on would at once
        // narrow it to the origin or give up.
        if (next != decision::correct || failed.allowed != allowed_before) return next;
    }
    if (failed.failures >= max_correct_count()) {
        // The last resort before giving up is to accept the block from the origin alone.
        if (!usable_origin()) return decision::give_up;
        failed.allowed = entry::sources::origin;
    }
    return decision::correct;
}

// The higher the trust level, the more a failure counts against the supplier and the less against
// the hub's BCIDs. Returning trust_one_source means dropping the BCIDs.
correct_error_manager::decision correct_error_manager::judge_suppliers(std::uint32_t block, entry& failed,
                                                                       const resource_list& suppliers) {
    // Needed for front() and also for all_of below, which is true for an empty list and would make
    // the task settle on one source.
    if (suppliers.empty()) return decision::correct;
    const bool is_alone = suppliers.size() == 1;
    const com_ptr<IResource>& first = suppliers.front();
    switch (gcid_level()) {
    case gcid_confirmed:
        if (is_alone) count_error(first);
        return decision::correct;
    case gcid_from_one_server:
        if (!is_alone) return decision::correct;
        // Comes before count_error, so the origin collects no error here: at this level its bytes
        // may be right and the BCIDs wrong.
        if (is_task_origin(*first)) return judge_origin(block, failed);
        count_error(first);
        // While the origin is usable this returns correct, and judge, which has the same limit at
        // this level, then restricts the block to the origin.
        return failed.failures >= max_server_correct_count_ && !usable_origin() ? decision::trust_one_source
                                                                                : decision::correct;
    default:
        if (std::ranges::all_of(suppliers, [](const auto& supplier) { return is_server(*supplier); }))
            return decision::trust_one_source;
        if (!is_alone) return decision::correct;
        count_error(first);
        // Only the first step down from all sources happens here. A block already restricted to
        // servers or the origin is left to the limit in judge.
        if (failed.failures >= max_correct_count() && failed.allowed == entry::sources::all)
            failed.allowed = entry::sources::servers;
        return decision::correct;
    }
}

// Acts on the state of the origin test. A stable origin is believed over the BCIDs, and an
// unstable one is dropped. Before a result is there, the first wrong block becomes the tested one
// and the others wait for the outcome.
correct_error_manager::decision correct_error_manager::judge_origin(std::uint32_t block, entry& failed) {
    switch (test_) {
    case origin_test::stable: return decision::trust_one_source;
    case origin_test::unstable:
        discarded_.emplace_back(store_.origin_resource());
        // From here on the BCIDs are beyond doubt: max_correct_count no longer limits the
        // attempts, and judge_suppliers only counts errors.
        files_.record().hub_bcids.set_gcid_level(gcid_confirmed);
        files_.set_origin_failed(true);
        // Blocks restricted to the origin would otherwise wait for a source that is_candidate now
        // refuses.
        for (auto& [index, waiting] : entries_) waiting.allowed = entry::sources::all;
        return decision::correct;
    case origin_test::not_started:
        test_ = origin_test::running;
        tested_block_ = block;
        break;
    case origin_test::running: break;
    }
    // Takes back what judge has just booked. Left in the blamed list, the origin could not fetch
    // the tested block again, and the failures would use up the limit before the test has a
    // result.
    --failed.failures;
    std::erase(failed.blamed, com_ptr<IResource>(store_.origin_resource()));
    const bool is_tested = block == tested_block_;
    failed.allowed = is_tested ? entry::sources::origin : entry::sources::all;
    return is_tested ? decision::test_origin : decision::correct;
}

void correct_error_manager::count_error(const com_ptr<IResource>& supplier) {
    const std::uint32_t limit = is_server(*supplier) ? max_server_error_blocks_ : max_p2p_error_blocks_;
    // AddErrorBlock stands first so that errors are counted even for a source already discarded. A
    // limit of 0 discards at the first error. The source is only noted here; on_error_blocks
    // withdraws it.
    if (supplier->AddErrorBlock() >= limit && !contains(discarded_, supplier)) discarded_.push_back(supplier);
}

correct_error_manager::entry& correct_error_manager::begin_correction(std::uint32_t block) {
    debug_assert(!has_settled_);
    const auto [found, is_new] = entries_.try_emplace(block);
    // A repeated failure finds the existing entry, with its count and blame, and must not hold the
    // range a second time.
    if (is_new) files_.hold_range(files_.block_range(block));
    return found->second;
}

// Returns false if the block was not under correction.
bool correct_error_manager::end_correction(std::uint32_t block) {
    if (entries_.erase(block) == 0) return false;
    files_.discard_range(files_.block_range(block));
    // The origin has sent a right copy this time. Its next wrong block starts another test.
    if (test_ == origin_test::running && block == tested_block_) test_ = origin_test::not_started;
    return true;
}

// Returns how many bytes a source has delivered, counting those of earlier runs that the file still has.
std::uint64_t correct_error_manager::bytes_from(const server_resource& source) const {
    return std::max(source.received_bytes(), files_.record().ranges.total_of(source.text()));
}

// The origin wins with a single delivered byte, even if a mirror has sent far more. Without such
// an origin, the active source with the most bytes is taken: of mirrors with 50 and 80 bytes, the
// second. On a tie the first stays, and null means that no source is active.
server_resource* correct_error_manager::source_to_trust() const {
    if (server_resource* const origin = usable_origin(); origin && bytes_from(*origin) != 0) return origin;
    server_resource* best = nullptr;
    for (const com_ptr<server_resource>& source : store_.resources())
        if (source->is_active() && (!best || bytes_from(*source) > bytes_from(*best))) best = source.get();
    return best;
}

correct_error_manager::verdict correct_error_manager::settle_on(server_resource& source) {
    // Keeps the source alive while the others are withdrawn, because it is still read for the
    // verdict afterwards.
    const com_ptr<IResource> kept(&source);
    keep_only(source);
    // Only now, so that the progress file never names it together with bytes of others.
    if (source.is_origin())
        files_.set_kind_origin(source.url().to_string(), source.referrer().to_string());
    else
        files_.set_kind_other(source.url().to_string(), source.referrer().to_string());
    withdraw_others(source);
    return source.is_origin() ? verdict::using_origin_only : verdict::using_mirror_only;
}

// Takes the same steps as settle_on for a source chosen by the caller, but does not record its
// kind and gives no verdict. It has no effect once a source has been settled on.
void correct_error_manager::switch_origin(IResource& resource) {
    if (has_settled_) return;
    const com_ptr<IResource> kept(&resource);
    keep_only(resource);
    withdraw_others(resource);
}

void correct_error_manager::keep_only(IResource& resource) {
    // Set before the calls into the files, so that a check result arriving during them starts no
    // new correction.
    has_settled_ = true;
    entries_.clear();
    files_.keep_only_source(text_of(resource));
    files_.settle_receivers();
    files_.reset_receivers(false);
    // The kept source is now the measure. Its blocks would go on failing against BCIDs that
    // describe other content.
    files_.discard_hub_bcids();
}

void correct_error_manager::withdraw_others(IResource& kept) {
    resource_list others = current_resources();
    // The dispatcher and the store may each know sources that the other lacks, and without a
    // dispatcher the store is the only list. Duplicates are left out.
    for (const com_ptr<server_resource>& stored : store_.resources())
        if (!contains(others, com_ptr<IResource>(stored))) others.push_back(stored);
    std::erase(others, com_ptr<IResource>(&kept));
    task_.offer_resources(others);
}

// Returns the verdict when a block cannot be corrected.
correct_error_manager::verdict correct_error_manager::give_up(const range_queue& wrong) {
    // Must come before the discard, which would include the very block that is to be accepted.
    if (tolerate()) return verdict::nothing;
    files_.discard_ranges(wrong);
    return verdict::hopeless;
}

// Accepts the only wrong block of a media file that has come completely: players cope with it.
bool correct_error_manager::tolerate() {
    const file_information& file = files_.file();
    const std::string extension = plugin_support::get_file_ext_lower(file.get_file_name());
    // The total of failed checks must be 1, not just the number of blocks: a single block that has
    // failed twice is refused.
    if (failed_checks_ != 1 || entries_.size() != 1 || !file.is_complete() ||
        !plugin_support::is_media_ext(extension))
        return false;
    // Copied first, because end_correction erases the entry it is read from.
    const std::uint32_t block = entries_.begin()->first;
    end_correction(block);
    // If the files do not accept the block, false goes back to give_up, which then discards the
    // data.
    return is_tolerated_ = files_.accept_failed_block(block);
}

void correct_error_manager::set_origin_status(std::int32_t status) {
    // Every status other than origin_unstable counts as stable. The result takes effect when
    // judge_origin next runs.
    test_ = status == origin_unstable ? origin_test::unstable : origin_test::stable;
}

// Looks for a block that only the origin may correct and that has failed up to the peer limit. One
// such block is enough to settle the whole task on a source; if there is none to trust, nothing
// changes.
correct_error_manager::verdict correct_error_manager::check_held_entries() {
    const bool is_stuck = std::ranges::any_of(entries_, [&](const auto& item) {
        return item.second.allowed == entry::sources::origin &&
               item.second.failures >= max_p2p_correct_count_;
    });
    server_resource* const best = is_stuck ? source_to_trust() : nullptr;
    return best ? settle_on(*best) : verdict::nothing;
}

void correct_error_manager::reset_held_entries() {
    for (auto& [block, held] : entries_)
        if (held.allowed == entry::sources::origin) held.allowed = entry::sources::all;
    // The next wrong block that the origin alone has sent then makes judge_origin drop it without
    // another test.
    test_ = origin_test::unstable;
}

void correct_error_manager::clear_entries() {
    entries_.clear();
    files_.reset_receivers(true);
    failed_checks_ = 0;
    // The tested block's entry is gone, so end_correction could no longer end the test. A finished
    // result is kept.
    if (test_ == origin_test::running) test_ = origin_test::not_started;
}

void correct_error_manager::discard_resources(const resource_list& resources) {
    // Recorded before the task is told, so that is_candidate already refuses these sources if a
    // call comes back meanwhile.
    discarded_.insert(discarded_.end(), resources.begin(), resources.end());
    remove_from_task(resources);
}

void correct_error_manager::remove_from_task(const resource_list& resources) {
    if (resources.empty()) return;
    std::vector<std::string> texts;
    for (const com_ptr<IResource>& resource : resources) texts.push_back(text_of(*resource));
    files_.drop_sources(texts);
    task_.offer_resources(resources);
}

bool correct_error_manager::can_continue() const {
    // Without a dispatcher the list of sources is empty, which says nothing about whether a block
    // can be corrected.
    if (entries_.empty() || !dispatcher_) return true;
    const resource_list resources = current_resources();
    // Every block needs a candidate of its own. One block without any is enough to make the whole
    // correction hopeless.
    return std::ranges::all_of(entries_, [&](const auto& item) {
        return std::ranges::any_of(
            resources, [&](const auto& resource) { return is_candidate(item.second, *resource); });
    });
}

range_list correct_error_manager::get_correcting_ranges() const {
    range_list blocks;
    for (const auto& [block, failed] : entries_) blocks.push_back(files_.block_range(block));
    return blocks;
}

bool correct_error_manager::may_correct(range block, IDataPipe& pipe) const {
    // Also keeps block_index from asserting while no block size is set.
    if (entries_.empty()) return false;
    const auto found = entries_.find(files_.record().verified_bcids.block_index(block.pos()));
    // The range must be exactly one whole block; a part of it or a longer range is refused.
    if (found == entries_.end() || files_.block_range(found->first) != block) return false;

    com_ptr<IResource> resource;
    pipe.GetResource(resource.out());
    if (!resource || !is_candidate(found->second, *resource)) return false;
    // The origin first answers the test, or its other wrong blocks might keep it busy for ever.
    if (test_ == origin_test::running && is_task_origin(*resource) && found->first != tested_block_)
        return false;

    range_queue available;
    plugin_support::CRangesSetter setter(&available);
    pipe.GetCanDownloadRanges(&setter);
    // The pipe must be able to deliver the whole block, not just its start.
    return available.contains(block);
}

correct_error_manager::resource_list correct_error_manager::current_resources() const {
    return dispatcher_ ? dispatcher_->get_resources() : resource_list();
}

// Returns whether the source may correct the block, as far as it is known today.
bool correct_error_manager::is_candidate(const entry& block, IResource& resource) const {
    const com_ptr<IResource> candidate(&resource);
    // Blame shuts a source out of this one block, while a discarded source is shut out of all.
    if (resource.IsFailed() == S_OK || resource.IsPeer() != S_FALSE || contains(discarded_, candidate) ||
        contains(block.blamed, candidate))
        return false;
    switch (block.allowed) {
    case entry::sources::all: return true;
    case entry::sources::servers: return is_server(resource);
    case entry::sources::origin: return is_task_origin(resource);
    }
    return false;
}

// Returns null if the origin has failed.
server_resource* correct_error_manager::usable_origin() const {
    server_resource* const origin = store_.origin_resource();
    return origin && origin->is_active() && !contains(discarded_, com_ptr<IResource>(origin)) ? origin
                                                                                              : nullptr;
}

// The origins of sub-tasks, which the dispatcher knows as well, are mirrors here.
bool correct_error_manager::is_task_origin(const IResource& resource) const {
    // Compares the objects, not their URLs, so another resource with the same address is not taken
    // for the origin.
    return store_.origin_resource() == &resource;
}

// The limit for confirmed ids is out of practical reach, so judge goes on trying. Levels without a
// case of their own, such as 10 and 90, use the server limit.
std::uint32_t correct_error_manager::max_correct_count() const {
    switch (gcid_level()) {
    case gcid_confirmed: return UINT32_MAX;
    case gcid_from_peers: return max_p2p_correct_count_;
    default: return max_server_correct_count_;
    }
}

} // namespace ferrant
