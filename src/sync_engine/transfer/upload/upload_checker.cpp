#include "sync_engine/transfer/upload/upload_checker.h"

#include <unordered_set>

namespace halvesta {
namespace {

constexpr std::uint32_t timer_check = 303;
constexpr std::uint32_t check_period = 1'000;
constexpr std::uint32_t quiet_time = 3'000;
constexpr std::uint32_t longest_wait = 30; // in seconds
constexpr std::size_t batch_chunks = 500;

// Notes which of the file's chunks are needed, by their hashes.
void set_missing(upload_file& file, const std::vector<block_base>& chunks,
                 const std::vector<block_base>& needed) {
    std::unordered_set<std::string_view> hashes;
    for (const block_base& chunk : needed) hashes.insert(chunk.hash);
    file.missing.clear();
    file.stored = file.size();
    for (std::size_t index = chunks.size(); index-- > 0;) {
        if (!hashes.contains(chunks[index].hash)) continue;
        file.missing.push_back(static_cast<std::int32_t>(index));
        file.stored -= file_chunk_range(index, file.size()).length();
    }
}

} // namespace

upload_checker::upload_checker(upload_queue& queue, const proxy_settings& proxy,
                               std::function<void()> request_proof, std::function<void()> on_unreachable,
                               callback on_checked)
    : queue_(queue), proxy_(proxy), request_proof_(std::move(request_proof)),
      on_unreachable_(std::move(on_unreachable)), on_checked_(std::move(on_checked)) {}

void upload_checker::start(server_address server) {
    upload_check_listener& listener = *this;
    handler_ = std::make_unique<cmd_halvesta_upload_in_sec_handler>(std::move(server), proxy_, listener);
    restart_timer(timer_check, check_period, true);
}

void upload_checker::stop() {
    kill_timers();
    handler_ = nullptr;
}

void upload_checker::on_timeout(std::uint32_t) {
    const bool is_quiet = platform::tick() - last_added_ > quiet_time;
    if (!is_quiet) ++seconds_waited_;
    const bool is_due = is_quiet || seconds_waited_ >= longest_wait || has_full_batch() ||
                        queue_.files().any(upload_state::checking);
    if (is_due && !handler_->is_busy()) send_check();
}

bool upload_checker::has_full_batch() const {
    std::size_t chunks = 0;
    for (const upload_file* file : queue_.files().select(batch_chunks, upload_state::added))
        chunks += file->chunk_count();
    return chunks >= batch_chunks;
}

// Files that a failed check has left come first.
std::vector<upload_in_sec_item> upload_checker::take_batch() {
    const upload_table<upload_file>& files = queue_.files();
    const bool repeats = files.any(upload_state::checking);
    std::vector<upload_in_sec_item> batch;
    std::size_t chunks = 0;
    for (upload_file* const file :
         files.select(batch_chunks, repeats ? upload_state::checking : upload_state::added)) {
        if (chunks >= batch_chunks) break;
        const file_node* const node = queue_.find_node(*file);
        if (!node) {
            queue_.remove(*file);
            continue;
        }
        const local_record& local = node->local;
        batch.push_back({.gcid = local.gcid,
                         .size = file->size(),
                         .action_id = local.action_id,
                         .chunks = local.block_list});
        chunks += local.block_list.size();
        queue_.set_state(*file, upload_state::checking);
    }
    return batch;
}

void upload_checker::send_check() {
    seconds_waited_ = 0;
    std::vector<upload_in_sec_item> batch = take_batch();
    if (!batch.empty()) handler_->send(std::move(batch));
}

void upload_checker::on_check_ok(const upload_in_sec_answer& response) {
    std::unordered_map<std::string_view, upload_file*> asked; // by action id
    for (upload_file* const file : queue_.files().select(batch_chunks, upload_state::checking))
        asked.emplace(file->action_id, file);

    std::vector<uploaded_file> finished;
    for (const upload_in_sec_item& answer : response.files) {
        const auto found = asked.find(answer.action_id);
        if (found == asked.end()) continue;
        upload_file& file = *found->second;
        asked.erase(found);
        if (apply(answer, file)) std::ranges::move(queue_.finish(file), std::back_inserter(finished));
    }
    on_checked_(std::move(finished));
}

void upload_checker::on_check_failed(command_failure failure) {
    if (failure == command_failure::unreachable) on_unreachable_();
}

bool upload_checker::apply(const upload_in_sec_item& answer, upload_file& file) {
    const file_node* const node = queue_.find_node(file);
    if (!node) {
        queue_.remove(file);
        return false;
    }
    if (answer.code == upload_in_sec_item::held) return true;
    if (answer.code != upload_in_sec_item::chunks_missing) {
        log_.note_failure("the server's result is " + std::to_string(answer.code));
        queue_.hold(file, upload_state::held);
        return false;
    }
    set_missing(file, node->local.block_list, answer.chunks);
    if (file.missing.empty()) return true;
    queue_.set_state(file, upload_state::queued);
    return false;
}

} // namespace halvesta
