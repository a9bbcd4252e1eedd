/*
 * Keeps what is known of one server's copy of the file and answers the dispatcher from it.
 * Attaching binds the resource to a context, whose info entry then follows its state, its peak of
 * pipes and its bytes; pipes can be made only while it is attached and has not failed. The pipes
 * report back through the note functions, take_redirect and log_failure, and their answers decide
 * how many pipes are allowed. When a pipe gives up, either it goes alone or the whole resource
 * fails, which is posted as a message.
 */
#include "download/pipes/server_resource.h"

#include "download/pipes/ftp/ftp_pipe.h"
#include "download/pipes/http/http_pipe.h"
#include "download/pipes/pipe_messages.h"
#include "download/pipes/server_pipe_manager.h"
#include "interfaces/tasks/url_classifier.h"
#include "platform/debug_text.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/url/url_file_name.h"
#include "plugin_support/url/url_for_log.h"

#include <algorithm>

namespace ferrant {
namespace {

using namespace plugin_support;

// Caps the value where a plain cast would drop the upper bits: 4294967296 becomes 4294967295, not
// 0.
std::uint32_t saturate(std::uint64_t value) {
    return static_cast<std::uint32_t>(std::min<std::uint64_t>(value, UINT32_MAX));
}

com_ptr<IUrlClassifier> get_url_classifier() {
    return query_service<IUnknown>(SID_RixController).as<IUrlClassifier>();
}

// Only the pointer decides T, so a literal such as 0 converts to the target's type instead of
// making the deduction ambiguous. The pointer must not be null.
template <class T>
HRESULT store(T* out, std::type_identity_t<T> value) {
    *out = value;
    return S_OK;
}

} // namespace

// The redirect limit is read once, here, so a later change of the setting reaches only resources
// made after it.
server_resource::server_resource(const url_record& url, const url_record& referrer, bool is_origin,
                                 const resource_values& values)
    : url_(url), referrer_(referrer), text_(url.to_normalized_string_no_user()), is_origin_(is_origin),
      values_(values), current_url_(url),
      max_redirects_(module_setting.get_int("resource", "max_redirect_times", 5)) {}

void* server_resource::find_other_interface(const guid& id) {
    return id == IResource::iid ? static_cast<IResource*>(this) : nullptr;
}

// A URL of any other protocol gets an HTTP pipe too, whose final failure then ends the resource.
HRESULT server_resource::CreatePipe(IDataPipe** pipe) {
    *pipe = nullptr;
    if (!context_ || !is_active()) return E_FAIL;
    return platform::catch_bad_alloc([&] {
        com_ptr<server_pipe> made;
        if (needs_ftp_pipe())
            made = platform::make_object<ftp_pipe>(this);
        else
            made = platform::make_object<http_pipe>(this);
        // The manager gets the pipe before the caller does. If memory runs out in between, `made`
        // still owns its reference and releases it, and *pipe stays null.
        context_->pipes.add(made);
        *pipe = made.detach();
    });
}

HRESULT server_resource::ClosePipe(IDataPipe* pipe) {
    if (context_) context_->pipes.close(pipe);
    return S_OK;
}

// A failed resource allows no pipe. An unknown and a negative answer about ranges both allow one,
// hence the comparison of the optional with true. Otherwise the smaller limit counts, but at least
// 1: a mode value of 5 gives 5 until a pipe is refused, and 3 once only three were tolerated.
HRESULT server_resource::GetAllowedPipes(std::int32_t* count) {
    if (!is_active()) return store(count, 0);
    if (has_ranges_ != true) return store(count, 1);
    return store(count, std::max(1, std::min(mode_value_, tolerated_pipes_.value_or(mode_value_))));
}

HRESULT server_resource::GetKind(std::int32_t* kind) {
    // Follows the URL in use, so a redirect from HTTP to FTP changes the kind.
    switch (current_url_.protocol()) {
    case protocol_ftp: return store(kind, kind_ftp);
    case protocol_ftps: return store(kind, kind_ftps);
    case protocol_https: return store(kind, kind_https);
    default: return store(kind, kind_http);
    }
}

HRESULT server_resource::GetNatRelation(std::int32_t* relation) {
    return store(relation, 0);
}

HRESULT server_resource::GetHostName(IStringSetter* host) {
    return return_string(current_url_.host, host);
}

HRESULT server_resource::GetUrl(IStringSetter* url) {
    return return_string(text_, url);
}

HRESULT server_resource::GetSpeedHint(std::int32_t* bytes_per_second) {
    return store(bytes_per_second, values_.speed_hint);
}

HRESULT server_resource::GetRetryInterval(std::int32_t* milliseconds) {
    return store(milliseconds, values_.retry_interval);
}

// Unlike give_up, this sets no mark and does not itself give up the pipes.
HRESULT server_resource::Abandon() {
    set_dispatch_state(p2sp_resource::FAILED);
    return S_OK;
}

HRESULT server_resource::GetReceivedBytes(std::uint64_t* bytes) {
    return store(bytes, received_bytes_);
}

HRESULT server_resource::GetLevel(std::uint8_t* level) {
    return store(level, level_);
}

HRESULT server_resource::SetLevel(std::uint8_t level) {
    return store(&level_, level);
}

HRESULT server_resource::GetUsePriority(std::uint8_t* priority) {
    return store(priority, use_priority_);
}

HRESULT server_resource::SetUsePriority(std::uint8_t priority) {
    return store(&use_priority_, priority);
}

bool server_resource::is_rtsp() const {
    const int protocol = current_url_.protocol();
    return protocol == protocol_rtsp || protocol == protocol_rtspt;
}

bool server_resource::needs_ftp_pipe() const {
    debug_assert(context_);
    const int protocol = current_url_.protocol();
    return protocol == protocol_ftps ||
           (protocol == protocol_ftp && context_->settings.get(protocol).proxy_type != HTTP_PROXY);
}

void server_resource::take_redirect(const redirect_record& redirect) {
    // The depth counts from the original URL. With redirects_ at 2, depths 1 and 2 are ignored and
    // 3 is taken, so a pipe that lags behind on the same chain cannot move the URL back.
    if (redirect.depth <= redirects_) return;
    redirects_ = redirect.depth;
    current_url_ = redirect.url;
    marks_ |= mark_redirected;
}

void server_resource::classify_url() {
    const auto classifier = get_url_classifier();
    std::int32_t verdict = 0;
    is_known_media_ =
        classifier && succeeded(classifier->Classify(STRING_EX(text_), &verdict)) && verdict == 1;
}

// Call classify_url first: until it has recognised the URL, the classifier is not asked and
// media_start is returned. The same happens if the service is missing or its call fails.
std::uint64_t server_resource::find_media_start(std::uint64_t size, std::uint64_t whole_size) const {
    std::uint64_t extra = 0, start = 0;
    const auto classifier = is_known_media_ ? get_url_classifier() : nullptr;
    const bool is_found =
        classifier && succeeded(classifier->GetMediaOffsets(STRING_EX(current_url_.to_string()),
                                                            STRING_EX(referrer_.to_string()), size,
                                                            whole_size, &extra, &start));
    return is_found ? start : media_start;
}

void server_resource::set_dispatch_state(std::int32_t state) {
    // Must be computed before state_ changes. It is true only on the step into FAILED, so failing
    // twice posts one message.
    const bool fails = is_active() && state == p2sp_resource::FAILED;
    state_ = state;
    if (!context_) return;
    context_->info.set_state(info_index_, state);
    if (fails && context_->message_target)
        context_->message_target->post_message(message_resource_failed, 0, 0);
}

void server_resource::mark_dispatched() {
    // Only an idle resource moves on, so a late call cannot revive a failed one.
    if (state_ == p2sp_resource::IDLE) set_dispatch_state(p2sp_resource::DISPATCHED);
}

name_source server_resource::describe_name() const {
    return {.file_name = !reported_name_.empty() ? reported_name_
                                                 : get_file_name_from_url(current_url_.to_string_no_user()),
            .url_file_name = get_file_name_from_url(url_.to_string_no_user()),
            .size = size_,
            .has_failed = !is_active(),
            .url_has_query = url_.path.find('?') != std::string::npos};
}

// The context is kept by pointer, so it must stay alive until detach.
void server_resource::attach(const resource_context& context) {
    debug_assert(!context_);
    info_index_ = context.info.add(text_);
    context_ = &context;
    // Copies the present state into the new entry. A resource that failed earlier posts no message
    // here, because its state does not change.
    set_dispatch_state(state_);
}

// Call it only while attached, like note_data: both use the context without a check.
void server_resource::note_pipe_count(std::size_t pipes) {
    context_->info.raise_peak(info_index_, saturate(pipes));
}

// The fields age differently. Size and ranges follow the latest answer, the name follows the
// latest that gave one, the modification time stays with the first that gave one, and is_valid_
// never returns to false.
void server_resource::note_answer(const file_description& file) {
    is_valid_ |= file.size != 0;
    size_ = file.size;
    has_ranges_ = file.has_ranges;
    if (!file.name.empty()) reported_name_ = file.name;
    if (last_modified_.empty()) last_modified_ = file.last_modified;
}

void server_resource::note_data(std::uint64_t length) {
    received_bytes_ += length;
    context_->info.add_bytes(info_index_, length, 0);
}

void server_resource::note_speed(std::uint64_t bytes, std::uint64_t milliseconds) {
    // A duration of 0 counts as 1 ms to avoid dividing by zero. 500000 bytes in 250 ms give
    // 2000000 bytes per second.
    speed_samples_.push_back(
        {bytes, saturate(milliseconds), saturate(bytes * 1000 / std::max<std::uint64_t>(milliseconds, 1))});
}

// Without ranges, a new try brings nothing new until it passes the furthest earlier one: after
// 1000 bytes, an end of 1000 returns false and 1001 returns true. While ranges are supported or
// still unknown, nothing is recorded.
bool server_resource::note_progress(std::uint64_t end) {
    if (supports_ranges()) return true;
    if (end <= furthest_position_) return false;
    furthest_position_ = end;
    return true;
}

void server_resource::log_failure(const pipe_failure& failure) {
    std::string reason = failure.reason;
    if (failure.code != pipe_failure::no_code) reason += " (" + std::to_string(failure.code) + ")";
    // Only the last text is compared, code included, so two failures that alternate are written
    // each time.
    if (reason == last_failure_) return;
    platform::write_debug_text("cannot download " + url_for_log(current_url_) + ": " + reason);
    last_failure_ = std::move(reason);
}

const server_pipe* server_resource::find_receiver_beside(const server_pipe& pipe) const {
    for (const com_ptr<server_pipe>& other : context_->pipes.pipes_of(*this))
        if (other != &pipe && other->is_receiving()) return other.get();
    return nullptr;
}

void server_resource::give_up(server_pipe& pipe) {
    if (!context_) return pipe.give_up();
    const auto pipes = context_->pipes.pipes_of(*this);
    if (const server_pipe* const receiver = find_receiver_beside(pipe)) {
        // A refused size must not stay: the others would get no ranges beyond it, and the task would never
        // end.
        note_answer(receiver->announced_);
        pipe.give_up();
        // Counted after the pipe has given up, so it is left out: if one of three is refused, 2
        // remain, and GetAllowedPipes grants no more than that from then on.
        tolerated_pipes_ = std::ranges::count(pipes, false, &server_pipe::is_given_up);
        return;
    }
    marks_ |= mark_failed;
    // The state changes before the pipes give up, so CreatePipe already refuses new ones while
    // they do.
    set_dispatch_state(p2sp_resource::FAILED);
    for (const com_ptr<server_pipe>& each : pipes) each->give_up();
}

} // namespace ferrant
