#include "download/dispatcher/wrappers/resource_wrapper.h"

#include "download/dispatcher/dispatch_config.h"
#include "download/dispatcher/wrappers/host_manager.h"
#include "download/dispatcher/wrappers/wrapper_manager.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/com/string_setter.h"

#include <utility>

namespace wendle {
namespace {

std::string ask_text(IResource& resource, HRESULT (IResource::*getter)(IStringSetter*)) {
    std::string text;
    plugin_support::CStringSetter setter(&text);
    (resource.*getter)(&setter);
    return text;
}

std::int32_t ask_hint(IResource& resource, HRESULT (IResource::*getter)(std::int32_t*)) {
    std::int32_t hint = IResource::no_hint;
    (resource.*getter)(&hint);
    return hint;
}

// Asks for a preference until the resource has given it. Returns the fallback meanwhile.
std::int32_t ask_preference(const com_ptr<IResource>& resource, HRESULT (IResource2::*getter)(std::uint8_t*),
                            std::uint8_t& known, std::int32_t fallback) {
    if (known == IResource2::not_set)
        if (const auto extended = resource.as<IResource2>()) (extended.get()->*getter)(&known);
    return known == IResource2::not_set ? fallback : known;
}

} // namespace

resource_wrapper::resource_wrapper(IResource* resource, wrapper_manager& manager)
    : resource_(resource), manager_(&manager),
      pipe_allowance_(dispatch_config::instance().max_pipe_on_same_host),
      text_(ask_text(*resource, &IResource::GetUrl)), host_(ask_text(*resource, &IResource::GetHostName)),
      speed_hint_(ask_hint(*resource, &IResource::GetSpeedHint)), is_origin_(resource->IsOrigin() == S_OK),
      usable_score_(dispatch_config::instance().server_usable_score_define) {
    resource->GetKind(&kind_);
    resource->GetNatRelation(&nat_relation_);
}

void resource_wrapper::detach() {
    debug_assert(!manager_->contains(resource_.get()));
    const pipe_wrappers closing = pipes_;
    for (const auto& pipe : closing) detach_pipe_wrapper(*pipe);
    manager_ = nullptr;
    for (const auto& pipe : closing) resource_->ClosePipe(&pipe->pipe());
}

std::int32_t resource_wrapper::speed_hint() const {
    return is_origin_ ? ask_hint(*resource_, &IResource::GetSpeedHint) : speed_hint_;
}

std::int32_t resource_wrapper::usable_score() {
    resource_->GetUsableScore(&usable_score_);
    return usable_score_;
}

std::int32_t resource_wrapper::level() {
    return ask_preference(resource_, &IResource2::GetLevel, level_,
                          dispatch_config::instance().default_res_level);
}

std::int32_t resource_wrapper::use_priority() {
    return ask_preference(resource_, &IResource2::GetUsePriority, use_priority_,
                          dispatch_config::instance().default_res_use_priority);
}

std::int32_t resource_wrapper::silence_limit() const {
    switch (kind_) {
    case kind_ftp:
    case kind_ftps: return dispatch_config::instance().max_recv_data_internal_ftp;
    case kind_http:
    case kind_https: return dispatch_config::instance().max_recv_data_internal_http;
    default: return 0;
    }
}

retry_rules resource_wrapper::get_retry_rules() const {
    retry_rules rules{.interval_hint = ask_hint(*resource_, &IResource::GetRetryInterval),
                      .is_same_nat_peer = is_same_nat_peer(),
                      .has_longest_wait = kind_ < first_emule_peer_kind};
    if (is_origin_ && !removed()) rules.origin = manager_->settings().get_origin_retry();
    return rules;
}

std::int32_t resource_wrapper::speed_window() const {
    const dispatch_config& config = dispatch_config::instance();
    return is_server() ? config.speed_calc_sample_count : config.peer_speed_calc_sample_count;
}

std::int64_t resource_wrapper::default_score() const {
    const dispatch_config& config = dispatch_config::instance();
    if (is_server()) {
        const std::int64_t hint = speed_hint();
        return hint == IResource::no_hint ? config.server_default_score
                                          : hint / 1024 * config.calc_speed_pipe_score_fator / 10;
    }
    if (kind_ < first_plain_peer_kind) return config.cdn_default_score;
    if (is_same_nat_peer()) return config.same_nat_peer_default_score;
    if (is_plain_peer()) return config.peer_default_score;
    return kind_ < first_emule_peer_kind ? config.bt_peer_default_score : config.emule_peer_default_score;
}

const resource_aggregates& resource_wrapper::refresh_aggregates() {
    resource_aggregates all{.peak_speed = aggregates_.peak_speed};
    std::uint64_t total_speed = 0;
    std::uint64_t connect_time_sum = 0;
    std::uint64_t connect_times = 0;
    for (const auto& pipe : pipes_) {
        const pipe_speed_meter& speed = pipe->speed();
        total_speed += std::max(speed.current_speed(), 0);
        all.max_speed = std::max(all.max_speed, speed.current_speed());
        all.max_connect_avg_speed = std::max(all.max_connect_avg_speed, speed.connect_avg_speed());
        all.peak_speed = std::max(all.peak_speed, speed.recent_peak());
        if (const auto time = pipe->connect_time()) {
            connect_time_sum += *time;
            ++connect_times;
        }
    }
    all.total_speed = to_speed(total_speed);
    all.best_speed = std::max(aggregates_.best_speed, all.max_speed);
    if (connect_times > 0) all.avg_connect_time = static_cast<std::int32_t>(connect_time_sum / connect_times);
    return aggregates_ = all;
}

bool resource_wrapper::can_open_more() const {
    const dispatch_config& config = dispatch_config::instance();
    if (removed() || !is_below_own_limits()) return false;
    if (std::cmp_greater_equal(manager_->pipe_count(), config.max_pipe_count)) return false;
    if (!is_origin_) return host_has_room();
    // Neither other tasks nor a count of 0 may keep a task from its origin.
    const std::int32_t wanted = manager_->settings().get_origin_thread_count();
    return std::cmp_less(pipes_.size(), std::clamp(wanted, 1, config.max_pipe_on_same_host));
}

bool resource_wrapper::is_below_own_limits() const {
    if (resource_->IsFailed() == S_OK || !resource_->IsReady()) return false;
    std::int32_t allowed = 0;
    resource_->GetAllowedPipes(&allowed);
    return std::cmp_less(pipes_.size(), std::min(allowed, pipe_allowance_)) &&
           (!is_server() || std::ranges::all_of(pipes_, [](const auto& pipe) {
               return pipe->pipe().SupportsRanges() == S_OK;
           }));
}

bool resource_wrapper::host_has_room() const {
    return !is_server() || host_manager::instance().remaining(host_) > 0;
}

com_ptr<data_pipe_wrapper> resource_wrapper::open_one_pipe() {
    com_ptr<IDataPipe> pipe;
    if (can_open_more()) resource_->CreatePipe(pipe.out());
    if (!pipe) return nullptr;
    has_made_pipe_ = true;
    if (!removed()) return create_wrapper(pipe.get());
    resource_->ClosePipe(pipe.get());
    return nullptr;
}

com_ptr<data_pipe_wrapper> resource_wrapper::wrap_pipe(IDataPipe* pipe) {
    return host_has_room() ? create_wrapper(pipe) : nullptr;
}

com_ptr<data_pipe_wrapper> resource_wrapper::create_wrapper(IDataPipe* pipe) {
    const auto wrapper = platform::make_object<data_pipe_wrapper>(pipe, shared_from_this());
    pipes_.push_back(wrapper);
    manager_->register_pipe(*wrapper);
    if (is_server()) host_manager::instance().add(host_);
    pipe->Advise(wrapper.get());
    return wrapper;
}

void resource_wrapper::remove_pipe_wrapper(data_pipe_wrapper& pipe) {
    const com_ptr<data_pipe_wrapper> held(&pipe);
    detach_pipe_wrapper(pipe);
    resource_->ClosePipe(&pipe.pipe());
}

void resource_wrapper::remove_pipe_wrappers(const pipe_wrappers& pipes) {
    for (const auto& pipe : pipes)
        if (!pipe->removed()) remove_pipe_wrapper(*pipe);
    pipe_allowance_ = std::max(static_cast<std::int32_t>(pipes_.size()), 1);
}

void resource_wrapper::detach_pipe_wrapper(data_pipe_wrapper& pipe) {
    const com_ptr<data_pipe_wrapper> held(&pipe);
    const bool was_listed = std::erase(pipes_, held) == 1;
    vorhelm_assert(was_listed);
    if (is_server()) host_manager::instance().release(host_);
    manager_->unregister_pipe(pipe);
    pipe.pipe().Unadvise(&pipe);
    pipe.set_removed();
}

} // namespace wendle
