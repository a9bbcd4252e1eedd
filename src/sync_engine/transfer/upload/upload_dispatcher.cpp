#include "sync_engine/transfer/upload/upload_dispatcher.h"

#include "plugin_support/host_access/setting.h"
#include "plugin_support/url/url_record.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/session/commands/server_results.h"
#include "sync_engine/session/handlers/stat_counters.h"
#include "sync_engine/transfer/transfer_entry.h"

namespace halvesta {
namespace {

constexpr std::uint32_t timer_schedule = 300;
constexpr std::uint32_t schedule_period = 5'000;

constexpr std::uint64_t small_file = 2 << 20;
constexpr std::size_t kept_for_small_files = 3; // of the uploads at once
constexpr std::size_t min_retries = 50;

std::size_t read_upload_cnt() {
    return static_cast<std::size_t>(
        std::max(plugin_support::module_setting.get_int("halvesta", "upload_cnt", 5), 1));
}

} // namespace

upload_dispatcher::upload_dispatcher(const http_context& context, sync_state& state,
                                     const sync_folder& folder, upload_listener& listener)
    : context_(context), state_(state), folder_(folder), listener_(listener), upload_cnt_(read_upload_cnt()),
      checker_(
          queue_, context.proxy, [this] { request_proof(); }, [this] { listener_.on_file_server_lost(); },
          [this](std::vector<uploaded_file> finished) { on_checked(std::move(finished)); }),
      ping_handler_(context.proxy, *this) {
    set_timer(timer_schedule, schedule_period, true);
}

void upload_dispatcher::set_session(std::uint64_t user_id, std::string session_id, std::string server_url) {
    session_.user_id = user_id;
    session_.id = std::move(session_id);
    if (server_url == session_.server_url) return;
    stop_requests();
    session_.server_url = std::move(server_url);
    plugin_support::url_record url;
    if (!parse_url(session_.server_url, url) || url.is_empty())
        platform::write_debug_text("the URL of the file server is unusable: " + session_.server_url);
    session_.server = {url.host, static_cast<std::uint16_t>(url.port)};
    session_.path = url.path;
    start_requests();
}

void upload_dispatcher::set_free_space(std::uint64_t bytes) {
    const bool has_grown = bytes > std::exchange(free_space_, bytes);
    if (!has_grown) return;
    queue_.release_over_quota();
    schedule();
}

void upload_dispatcher::pause() {
    is_paused_ = true;
    stop_requests();
}

void upload_dispatcher::resume() {
    is_paused_ = false;
    start_requests();
}

void upload_dispatcher::stop_requests() {
    ping_handler_.reset();
    checker_.stop();
    handlers_.clear();
    for (upload_file* const file : files_.select(files_.all, upload_state::uploading)) {
        file->sent = 0;
        queue_.set_state(*file, upload_state::queued);
    }
}

void upload_dispatcher::start_requests() {
    if (!may_send()) return;
    checker_.start(session_.server);
    schedule();
}

void upload_dispatcher::check_upload_in_sec(const std::vector<path_key>& keys) {
    for (const path_key& key : keys) {
        upload_file* const queued = queue_.find(key);
        if (queued && queue_.find_node(*queued)) continue;
        if (queued) remove(*queued);
        queue_.add(key);
    }
    checker_.note_added();
}

void upload_dispatcher::remove_file(const path_key& key) {
    upload_file* const file = queue_.find(key);
    if (!file) return;
    remove(*file);
    schedule();
}

void upload_dispatcher::remove(upload_file& file) {
    for (const auto& handler : handlers_)
        if (handler->file() == &file) handler->reset();
    queue_.remove(file);
}

void upload_dispatcher::clear() {
    handlers_.clear();
    queue_.clear();
    schedule();
}

// No connection is kept idle: a router may forget it, and the next chunk would be sent in vain.
void upload_dispatcher::on_timeout(std::uint32_t) {
    queue_.check_lists();
    debug_assert(has_handler_for_each_upload());
    std::erase_if(handlers_, [](const auto& handler) { return !handler->file(); });
    retry_failed();
    schedule();
}

bool upload_dispatcher::has_handler_for_each_upload() const {
    const auto busy = std::ranges::count_if(handlers_, [](const auto& handler) { return handler->file(); });
    return std::cmp_equal(busy, files_.count(upload_state::uploading));
}

void upload_dispatcher::on_checked(std::vector<uploaded_file> finished) {
    schedule();
    if (!finished.empty()) listener_.add_uploaded(std::move(finished));
}

// Starts as many files as may be uploaded at once.
void upload_dispatcher::schedule() {
    using enum upload_state;
    if (!files_.any(queued, uploading, failed, over_quota)) clear_quota_notice(); // nothing needs room
    if (!may_send() || files_.any(upload_state::failed)) return;
    if (!files_.any(queued)) queue_.release_held();
    while (files_.count(upload_state::uploading) < max_uploads()) {
        const std::vector<upload_file*> next = files_.select(1, upload_state::queued);
        if (next.empty()) break;
        upload_file& file = *next.front();
        const file_node* const node = queue_.find_node(file);
        if (!node)
            remove(file);
        else if (free_space_ == 0)
            return report_space_short(file);
        else
            send_next_chunk(file, *node, idle_handler());
    }
}

// Large files leave room for small ones, which are soon done.
std::size_t upload_dispatcher::max_uploads() const {
    const std::vector<upload_file*> smallest =
        files_.select(1, upload_state::queued, upload_state::uploading);
    if (!smallest.empty() && smallest.front()->size() <= small_file) return upload_cnt_;
    return std::max(upload_cnt_, kept_for_small_files + 1) - kept_for_small_files;
}

post_block_file_handler& upload_dispatcher::idle_handler() {
    for (const auto& handler : handlers_)
        if (!handler->file()) return *handler;
    post_block_listener& listener = *this;
    return *handlers_.emplace_back(
        std::make_unique<post_block_file_handler>(session_.server, context_, reader_, listener));
}

void upload_dispatcher::send_next_chunk(upload_file& file, const file_node& node,
                                        post_block_file_handler& handler) {
    debug_assert(may_send());
    const std::int32_t index = file.missing.back();
    block_item chunk;
    chunk.index = index;
    chunk.hash = node.local.block_list[index].hash;
    chunk.range = file_chunk_range(index, file.size());
    chunk.user_id = session_.user_id;
    chunk.session_id = hex_encode(session_.id);
    chunk.path = session_.path;
    chunk.action_id = file.action_id;
    chunk.block_count = static_cast<std::uint32_t>(file.chunk_count());
    chunk.gcid = file.gcid;
    chunk.file_size = file.size();
    queue_.set_state(file, upload_state::uploading);
    handler.send_block(file, node.path, std::move(chunk));
}

void upload_dispatcher::retry_failed() {
    if (!may_send()) return;
    for (upload_file* const file : files_.select(files_.all, upload_state::failed)) {
        const file_node* const node = queue_.find_node(*file);
        if (!node)
            remove(*file);
        else if (++file->retries <= std::max(min_retries, 2 * file->chunk_count()))
            send_next_chunk(*file, *node, idle_handler());
        else
            queue_.hold(*file, upload_state::held);
    }
}

void upload_dispatcher::on_block_done(post_block_file_handler& handler, upload_file& file,
                                      block_result result) {
    switch (result) {
    case block_result::stored: return on_block_stored(handler, file);
    case block_result::failed: return queue_.set_state(file, upload_state::failed);
    case block_result::unreachable:
        queue_.set_state(file, upload_state::failed);
        return listener_.on_file_server_lost();
    case block_result::no_space: // the next file waits for the timer: it may have no room either
        queue_.hold(file, upload_state::over_quota);
        return report_space_short(file);
    case block_result::changed: {
        const path_key key = file.key();
        remove(file);
        schedule();
        return listener_.on_file_changed(key);
    }
    case block_result::locked: state_.mark_node_error(file.key(), file.action_id); [[fallthrough]];
    case block_result::unreadable:
        log_.note_failure("a file cannot be read");
        queue_.hold(file, upload_state::held);
        return schedule();
    }
}

void upload_dispatcher::on_block_stored(post_block_file_handler& handler, upload_file& file) {
    if (file.retries > 0) log_.note_success();
    state_.clear_node_error(file.key());
    file.stored += file_chunk_range(file.missing.back(), file.size()).length();
    file.missing.pop_back();

    std::vector<uploaded_file> finished;
    if (file.missing.empty()) {
        ++upload_counters[upload_counter_key(file.gcid, file.chunk_count())];
        finished = queue_.finish(file);
    } else if (const file_node* const node = queue_.find_node(file)) {
        send_next_chunk(file, *node, handler);
    } else {
        remove(file);
    }
    schedule();
    if (free_space_ > 0) clear_quota_notice();
    if (!finished.empty()) listener_.add_uploaded(std::move(finished));
}

void upload_dispatcher::request_proof() {
    ping_handler_.send(session_.id, 0);
}

// A stranger can make an answer that names another server: he asks the service for the first answer of a
// log-in, which is encrypted with the same key, and sends that.
void upload_dispatcher::on_ping_ok(const ping_answer& response) {
    const bool is_proved = !asks_for_new_login(response);
    end_proof(is_proved);
    if (!is_proved) listener_.on_session_in_doubt();
}

void upload_dispatcher::on_ping_failed(command_failure, const ping_answer* response) {
    end_proof(false);
    if (response && is_session_lost(response->result)) listener_.on_session_in_doubt();
}

void upload_dispatcher::end_proof(bool is_proved) {
    checker_.permit_connection(is_proved);
    for (const auto& handler : handlers_) handler->permit_connection(is_proved);
}

void upload_dispatcher::report_space_short(const upload_file& file) {
    quota_failed_ = true;
    listener_.on_space_short({file.key(), file.action_id});
}

void upload_dispatcher::clear_quota_notice() {
    if (std::exchange(quota_failed_, false)) listener_.notify_quota_cleared();
}

std::uint64_t upload_dispatcher::total_speed() const {
    std::uint64_t total = 0;
    for (const upload_file* const file : files_.select(files_.all, upload_state::uploading))
        total += file->speed();
    return total;
}

void upload_dispatcher::append_transfers(transfer_list& list, std::size_t limit) const {
    const auto append = [&](transfer_kind kind, const std::vector<upload_file*>& files) {
        limit -= files.size();
        for (const upload_file* const file : files) {
            const file_node* const node = state_.tree().find(file->key());
            if (!node) continue;
            const std::uint64_t speed = kind == transfer_kind::uploading ? file->speed() : 0;
            add_transfer(
                list, folder_.make_local_path(node->path),
                {.kind = kind, .path = {}, .size = file->size(), .done = file->done(), .speed = speed});
        }
    };
    using enum upload_state;
    append(transfer_kind::uploaded, files_.select(limit, done));
    append(transfer_kind::uploading, files_.select(limit, uploading, failed));
    append(transfer_kind::waiting_to_upload,
           files_.select(limit, added, checking, queued, held, over_quota, duplicate));
}

} // namespace halvesta
