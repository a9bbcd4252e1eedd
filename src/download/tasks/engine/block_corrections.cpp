/*
 * Takes the results of block checks to the error correction manager and carries out its verdict on
 * the task's mode, files, channel and owner. An origin test spans several calls: a verdict gives
 * the files the origin's URL, and the status that comes back ends the comparison. Sources to be
 * discarded wait in a queue of URLs, and are looked up only when the queue is emptied.
 */
#include "download/tasks/engine/block_corrections.h"

#include "download/tasks/engine/engine_states.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/url/url_for_log.h"

namespace ferrant {

using plugin_support::url_for_log;

void block_corrections::on_blocks_checked(const block_check_record& checks) {
    using verdict = correct_error_manager::verdict;
    report_suppliers(checks);
    const correct_error_manager::judgement judged = manager_.on_error_blocks(checks);
    // Copied before the verdict is carried out, so the owner's callbacks already find the new
    // counts.
    run_.info.error.failed_checks = manager_.failed_checks();
    run_.info.error.tolerated = manager_.is_tolerated();
    switch (judged.result) {
    case verdict::nothing: return;
    case verdict::correcting: report_corrected(judged); break;
    case verdict::testing_origin: run_.files.set_origin_url(run_.store.origin_resource()->text()); break;
    case verdict::using_origin_only: settle_on(resource_mode::origin_only); break;
    case verdict::using_mirror_only: settle_on(resource_mode::single_mirror); break;
    case verdict::hopeless:
        run_.info.error.result_detail = detail_cannot_correct;
        report_state(run_.info.channel, state::correction_has_failed);
        owner_.on_correction_failed();
        return;
    }
    // Reached by the verdicts that change something and let the download go on. The others have
    // returned without a save.
    run_.files.save();
}

// Tells the hub which of its servers deliver wrong bytes.
void block_corrections::report_suppliers(const block_check_record& checks) {
    for (const block_check& check : checks) {
        if (check.verified) continue;
        std::vector<server_resource*> suppliers;
        // A source may have left the store since it delivered the block. A block whose sources are
        // all gone is not reported.
        for (const std::string& url : check.urls)
            if (server_resource* const supplier = run_.store.find_resource(url))
                suppliers.push_back(supplier);
        if (!suppliers.empty()) run_.gather.report_correction(check.block, suppliers);
    }
}

void block_corrections::report_corrected(const correct_error_manager::judgement& judged) const {
    const task_event_channel& channel = run_.info.channel;
    // Counts whole blocks: 3 failed blocks of 2 MiB are shown as 6291456 bytes. Widening the first
    // factor makes the product 64 bits wide.
    report_state(channel, state::correcting_bytes,
                 std::uint64_t{judged.failed_blocks} * run_.files.record().block_size());
    if (!plugin_support::show_peer_id) return;
    for (const auto& [block, urls] : judged.log) {
        std::string line = "Block " + std::to_string(block) + " is wrong. It came from";
        for (const std::string& url : urls) line += ' ' + url_for_log(url);
        channel.add_text(line_level::warning, urls.empty() ? line + " a source that is gone" : line, {});
    }
}

void block_corrections::settle_on(resource_mode mode) {
    // A repeated verdict ends here, so the owner is told once at most for a task that has come
    // down to one source.
    if (run_.parameters.has_single_source()) return;
    const server_resource* const left = manager_.source_to_trust();
    vorhelm_assert(left);
    // Must precede on_single_source, whose listener may rely on the new mode.
    run_.parameters.mode = mode;
    report_state(run_.info.channel, state::single_source, url_for_log(left->url()));
    owner_.on_single_source(*left);
}

void block_corrections::on_origin_status(std::int32_t status) {
    manager_.set_origin_status(status);
    // The manager has its answer, so the files need no origin to compare any more.
    run_.files.set_origin_url({});
}

void block_corrections::on_origin_failed() {
    // Other verdicts are ignored here, since without the origin only the change to a mirror is
    // left to make.
    if (manager_.check_held_entries() == correct_error_manager::verdict::using_mirror_only)
        settle_on(resource_mode::single_mirror);
}

void block_corrections::check_origin_test() {
    if (!run_.store.origin_resource()->is_active() &&
        manager_.get_origin_test() == correct_error_manager::origin_test::running)
        manager_.reset_held_entries();
}

bool block_corrections::is_queued(const server_resource& resource) const {
    return std::ranges::find(queued_urls_, resource.text()) != queued_urls_.end();
}

void block_corrections::discard_queued() {
    std::vector<com_ptr<IResource>> named;
    // The queue is emptied before the lookup, so a URL whose source is gone is dropped and not
    // tried again.
    for (const std::string& url : std::exchange(queued_urls_, {}))
        if (server_resource* const resource = run_.store.find_resource(url)) named.emplace_back(resource);
    if (!named.empty()) manager_.discard_resources(named);
}

} // namespace ferrant
