#include "download/player/download_player.h"

#include "plugin_support/base/exceptions.h"

#include <latch>

namespace ferrant {

using plugin_support::STRING_EX;
using ending = download_result::ending;

download_player::download_player(download_plan plan, end_callback on_end)
    : plan_(std::move(plan)), on_end_(std::move(on_end)) {
    if (!open_files()) {
        end(ending::failed);
        return;
    }
    plan_stretches();
    for (std::uint32_t i = 0; i < plan_.sources; ++i) {
        source& added = sources_.emplace_back();
        added.url =
            i == 0 ? std::string(played_task::origin_url) : "http://mirror.example/" + std::to_string(i);
        added.pipe.emplace(task_.files(), [this, &added] { return write_next(added); });
        added.pipe->resume();
    }
}

// Does what the engine does up to the first pipe's announcement of the size. Returns false if that fails.
bool download_player::open_files() {
    data_file_manager& files = task_.files();
    task_.parameters.is_continued_task = plan_.continued;
    if (plan_.continued) result_.error = files.open_continued_task();
    if (result_.error != no_task_error) return false;
    files.new_bcid_operation();
    files.set_hub_done();
    if (files.set_file_size(plan_.size_known ? plan_.size : 0, false) == size_verdict::changed)
        files.reset_files();
    if (plan_.hub_bcids) {
        files.set_block_size(plan_.size);
        files.apply_hub_bcids(gcid_from_one_server, plan_.content->bcids(plan_.size),
                              calc_block_size(plan_.size));
    }
    if (plan_.size == 0) files.Write(0, 0, "", STRING_EX(played_task::origin_url));
    return true;
}

void download_player::plan_stretches() {
    range_queue missing;
    plugin_support::CRangesSetter setter(&missing);
    std::uint64_t size = 0;
    task_.files().GetUndownloadRanges(&setter, &size);
    missing.intersect_range({0, plan_.size});
    for (const range& r : missing.ranges()) {
        for (std::uint64_t position = r.pos(); position < r.end(); position = stretches_.back().end()) {
            const std::uint64_t length =
                plan_.in_order ? plan_.max_stretch : 1 + random_() % plan_.max_stretch;
            stretches_.emplace_back(position, std::min(length, r.end() - position));
        }
    }
    if (!plan_.in_order) std::ranges::shuffle(stretches_, random_);
}

bool download_player::write_next(source& from) {
    if (state_ != state::running) return false;
    if (plan_.stop_after && result_.bytes_written >= *plan_.stop_after) {
        state_ = state::stopping;
        task_.files().request_completion();
        return false;
    }
    if (from.stretch.length() == 0 && !stretches_.empty()) {
        from.stretch = stretches_.front();
        stretches_.pop_front();
    }
    if (from.stretch.length() == 0) {
        if (std::ranges::all_of(sources_, [](const source& s) { return s.stretch.length() == 0; }))
            on_sources_idle();
        return false;
    }
    const std::uint64_t length = plan_.min_piece + random_() % (plan_.max_piece - plan_.min_piece + 1);
    const range piece(from.stretch.pos(), std::min(length, from.stretch.length()));
    from.stretch = range::between(piece.end(), from.stretch.end());
    write(from, piece);
    return true;
}

void download_player::write(const source& from, range piece) {
    const char* bytes = plan_.content->at(piece.pos());
    std::string spoiled;
    if (plan_.wrong_byte && piece.is_contain({*plan_.wrong_byte, 1})) {
        spoiled = plan_.content->copy(piece);
        spoiled[*std::exchange(plan_.wrong_byte, std::nullopt) - piece.pos()] ^= 1;
        bytes = spoiled.data();
        result_.wrong_source = from.url;
    }
    task_.files().Write(piece.pos(), piece.length(), bytes, STRING_EX(from.url));
    result_.bytes_written += piece.length();
}

void download_player::on_sources_idle() {
    if (!task_.info.file_info_ptr()->is_size_known()) task_.files().set_size_from_downloaded();
}

void download_player::on_message(const engine_message& message) {
    if (state_ == state::ended) return;
    switch (message.type) {
    case message_file_result:
        if (message.argument != no_task_error) {
            result_.failed_operation = static_cast<file_operation>(message.object);
            result_.error = static_cast<std::int32_t>(message.argument);
            end(ending::failed);
        } else if (state_ == state::stopping) {
            task_.files().request_completion();
        }
        break;
    case message_blocks_checked:
        if (state_ != state::running) break;
        for (const block_check& check : message.checks) repair(check);
        task_.files().save();
        break;
    case message_writes_done:
        if (state_ == state::stopping) end(ending::stopped);
        break;
    case message_complete:
        if (state_ == state::running && task_.files().is_complete()) complete();
        break;
    }
}

// Has a block that failed fetched again as one stretch, and so from one source.
void download_player::repair(const block_check& check) {
    data_file_manager& files = task_.files();
    const range block = files.record().verified_bcids.block_range(check.block, plan_.size);
    files.discard_range(block);
    if (check.verified) return;
    result_.failed_blocks.push_back(check);
    files.hold_range(block);
    files.discard_ranges(block);
    stretches_.push_front(block);
    for (source& each : sources_) each.pipe->resume();
}

void download_player::complete() {
    data_file_manager& files = task_.files();
    result_.bcids = files.record().verified_bcids;
    result_.gcid = files.calc_gcid();
    try {
        result_.cid = calc_cid_of_path(files.record().data_path, plan_.size);
    } catch (const plugin_support::file_exception&) {
        result_.error = error_cannot_continue;
        return end(ending::failed);
    }
    if (!files.finish_files()) return; // its message follows
    result_.path = task_.info.file_info_ptr()->get_full_path();
    end(ending::completed);
}

void download_player::end(ending how) {
    state_ = state::ended;
    task_.files().close_files();
    result_.end = how;
    on_end_(result_);
}

std::vector<download_result> play_all(const running_host& host, const std::vector<download_plan>& plans) {
    std::vector<download_result> results(plans.size());
    std::latch ended(std::ssize(plans));
    std::list<download_player> players;
    host.run([&] {
        for (std::size_t i = 0; i < plans.size(); ++i) {
            players.emplace_back(plans[i], [&, i](const download_result& result) {
                results[i] = result;
                ended.count_down();
            });
        }
    });
    ended.wait();
    host.run([&] { players.clear(); });
    return results;
}

} // namespace ferrant
