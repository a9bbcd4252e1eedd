#include "sync_engine/transfer/upload/post_block_file_handler.h"

#include "platform/threads/clock.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/session/handlers/stat_counters.h"
#include "sync_engine/session/web/http_response_parse.h"

namespace halvesta {
namespace {

constexpr std::uint32_t timer_stall = 304;
constexpr std::uint32_t stall_period = 2'000;
constexpr std::uint32_t longest_stall = 60'000;
constexpr std::uint32_t max_doublings = 4;     // of that time, behind a proxy
constexpr std::uint32_t longest_trust = 5'000; // in what is behind an HTTP proxy

constexpr std::int32_t no_space_result = 10803;

// How a chunk has ended, as upload_counters names it.
constexpr const char* count_stored = "33001";
constexpr const char* count_failed = "33002";
constexpr const char* count_timed_out = "33003";
constexpr const char* count_bad_reply = "33004";
constexpr const char* count_refused = "330_"; // followed by the server's result

block_result result_of(read_result result) {
    switch (result) {
    case read_result::changed: return block_result::changed;
    case read_result::locked: return block_result::locked;
    default: return block_result::unreadable;
    }
}

} // namespace

std::string upload_counter_key(std::string_view gcid, std::size_t chunk_count) {
    return hex_encode(gcid) + '_' + std::to_string(chunk_count);
}

void post_block_file_handler::send_block(upload_file& file, const std::u16string& path, block_item block) {
    vorhelm_assert(!file_);
    file_ = &file;
    block_ = std::move(block);
    reading_ = std::make_shared<bool>();
    reader_.read({path, block_.range, block_.hash}, reading_,
                 [this](read_result result, std::string data) { on_chunk_read(result, std::move(data)); });
}

void post_block_file_handler::reset() {
    reading_ = nullptr;
    file_ = nullptr;
    http_data_handler::reset();
}

void post_block_file_handler::on_chunk_read(read_result result, std::string data) {
    reading_ = nullptr;
    if (result != read_result::ok) return finish(result_of(result));
    // The proxy keeps our connection when it has to connect to the server anew.
    if (route().has_http_proxy() && platform::tick() - connected_ >= longest_trust) close_connection();
    started_ = platform::tick();
    restart_timer(timer_stall, stall_period, true);
    std::vector<std::string> parameters = request_parameters(data.size());
    start_post(block_.path, std::move(data), std::move(parameters));
}

bool post_block_file_handler::may_connect() {
    connected_ = platform::tick();
    listener_.request_proof();
    return false;
}

std::vector<std::string> post_block_file_handler::request_parameters(std::size_t length) const {
    return {"userid=" + std::to_string(static_cast<std::int64_t>(block_.user_id)),
            "sessionid=" + block_.session_id,
            "actionid=" + hex_encode(block_.action_id),
            "filesize=" + std::to_string(block_.file_size),
            "gcid=" + hex_encode(block_.gcid),
            "chunkCount=" + std::to_string(block_.block_count),
            "chunkIndex=" + std::to_string(block_.index),
            "chunkCid=" + hex_encode(block_.hash),
            "pos=" + std::to_string(block_.range.pos()),
            "chunkLength=" + std::to_string(length),
            "dataoffset=" + std::to_string(block_.offset),
            "type=1"};
}

// A reply without a result counts as a success: if the service lacks the content after all, it refuses the
// file's commit.
void post_block_file_handler::on_reply(std::string body) {
    const std::optional<http_response_parse> reply = http_response_parse::parse(body);
    std::int32_t result = 0;
    if (reply) string_to_int(reply->value("result").value_or(""), result);
    if (reply && result == 0) {
        count_result(count_stored);
        return finish(block_result::stored);
    }
    close_connection();
    const std::string code = uint_to_string(static_cast<std::uint32_t>(result));
    count_result(reply ? count_refused + code : count_bad_reply);
    listener_.note_failure(reply ? "the server's result is " + code : "the reply is not usable");
    finish(result == no_space_result ? block_result::no_space : block_result::failed);
}

void post_block_file_handler::on_failure(const request_failure& failure) {
    count_result(failure.code == plugin_support::request_error::timed_out ? count_timed_out : count_failed);
    listener_.note_failure(failure.to_string());
    finish(is_server_unreachable(failure) ? block_result::unreachable : block_result::failed);
}

// A proxy may have taken the whole chunk and still be sending it over a slow line, which nothing shows. So
// behind one the chunk may rest for as long as it has made progress before, and for longer at each retry.
void post_block_file_handler::on_timeout(std::uint32_t timer_id) {
    const std::uint32_t stalled = time_stalled();
    std::uint32_t patience = longest_stall;
    if (route().has_proxy())
        patience = std::max(longest_stall << std::min(file_->retries, max_doublings),
                            platform::tick() - started_ - stalled);
    if (stalled >= patience) http_data_handler::on_timeout(timer_id);
}

void post_block_file_handler::finish(block_result result) {
    upload_file& file = *std::exchange(file_, nullptr);
    file.sent = 0;
    listener_.on_block_done(*this, file, result);
}

void post_block_file_handler::count_result(const std::string& code) const {
    ++upload_counters[upload_counter_key(block_.gcid, block_.block_count) + '-' + code];
}

} // namespace halvesta
