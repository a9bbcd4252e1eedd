#include "download/tasks/sub_task/p2s_sub_task.h"

#include "download/pipes/pipe_messages.h"
#include "download/tasks/sub_task/pipe_answers.h"
#include "interfaces/tasks/task.h"
#include "plugin_support/base/assertion.h"

namespace ferrant {

using platform::catch_bad_alloc;

CP2sSubTask::CP2sSubTask(const owner_parts& owner)
    : counted("CP2sSubTask"), owner_(owner), size_(owner.size) {
    owner.store.set_mirror_target(this);
    if (owner.origin) owner.store.set_origin_target(this);
    owner.pipes.set_sub_task(this);
}

CP2sSubTask::~CP2sSubTask() {
    debug_assert(!owner_);
}

void CP2sSubTask::detach() {
    if (!owner_) return;
    Stop();
    const owner_parts owner = *std::exchange(owner_, std::nullopt);
    owner.pipes.set_sub_task(nullptr);
    owner.store.set_mirror_target(nullptr);
    if (owner.origin) owner.store.set_origin_target(nullptr);
    close();
}

HRESULT CP2sSubTask::Start() {
    if (!owner_ || is_started_) return E_UNEXPECTED;
    return catch_bad_alloc([&] {
        if (!limiter_) limiter_.emplace();
        is_started_ = true;
    });
}

HRESULT CP2sSubTask::Stop() {
    if (!std::exchange(is_started_, false)) return E_UNEXPECTED;
    limiter_.reset();
    owner_->store.withdraw_all_but_origin();
    return S_OK;
}

HRESULT CP2sSubTask::SetSpeedLimit(std::uint32_t kind, ISpeedLimit* limit) {
    if (kind != ITask::download_limit || !owner_) return S_OK;
    return catch_bad_alloc([&] { limiter_.emplace(limit); });
}

HRESULT CP2sSubTask::Advise(IUnknown* sink) {
    return CEventsRaiser::Advise(com_ptr(sink).as<IP2sSubTaskEvents>().get());
}

HRESULT CP2sSubTask::Unadvise(IUnknown* sink) {
    return CEventsRaiser::Unadvise(com_ptr(sink).as<IP2sSubTaskEvents>().get());
}

void CP2sSubTask::on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    const com_ptr<CP2sSubTask> alive(this); // a sink may release it
    switch (type) {
    case message_pipe_size: {
        const auto& [pipe, size] = *reinterpret_cast<pipe_size_record*>(object);
        on_pipe_size(*pipe, size);
        break;
    }
    case message_redirect: on_redirect(*reinterpret_cast<redirect_record*>(object)); break;
    case message_pipe_closed: on_pipe_failed(*reinterpret_cast<server_pipe*>(object)); break;
    case message_bytes_received:
        owner_->task.on_bytes_received(*reinterpret_cast<server_pipe*>(object),
                                       static_cast<std::uint64_t>(argument));
        break;
    default:
        supply_pipe(type, object,
                    {.channel = owner_->channel,
                     .limiter = limiter_ ? &*limiter_ : nullptr,
                     .output = is_started_ ? &owner_->output : nullptr});
    }
    free_pipe_message(type, object);
}

void CP2sSubTask::on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t) {
    free_pipe_message(type, object);
}

void CP2sSubTask::on_pipe_size(server_pipe& pipe, std::uint64_t size) {
    if (!owner_->pipes.contains(&pipe) || !pipe.resource().is_active()) return;
    if (pipe.resource().is_origin())
        owner_->origin->on_origin_pipe_size(pipe, size);
    else if (owner_->origin && owner_->origin->accepts_parts())
        judge_part(pipe, size);
    else if (size == size_)
        accept_pipe(pipe);
    else
        refuse_pipe(pipe);
}

// Judges a server whose file may begin in the middle of the range, and may go on beyond its end.
void CP2sSubTask::judge_part(server_pipe& pipe, std::uint64_t size) {
    server_resource& resource = pipe.resource();
    const std::uint64_t start = resource.find_media_start(size, size_);
    if (start >= size_ || size < size_ - start) return refuse_pipe(pipe);
    if (start == resource.media_start) return accept_pipe(pipe);
    resource.media_start = start;
    replace_pipe(pipe);
}

void CP2sSubTask::accept_pipe(server_pipe& pipe) {
    if (!owner_ || !owner_->pipes.contains(&pipe)) return;
    owner_->task.mark_data_started();
    let_pipe_read(pipe, size_ - pipe.resource().media_start);
}

void CP2sSubTask::refuse_pipe(server_pipe& pipe) {
    if (!owner_ || !owner_->pipes.contains(&pipe)) return;
    pipe.refuse_size();
    hand_back(pipe);
}

void CP2sSubTask::on_redirect(const redirect_record& redirect) {
    if (!owner_->pipes.contains(redirect.pipe.get())) return;
    server_resource& resource = redirect.pipe->resource();
    resource.take_redirect(redirect);
    if (resource.is_rtsp()) resource.set_dispatch_state(p2sp_resource::FAILED);
    const bool is_media = owner_->origin && owner_->origin->accepts_parts();
    if (is_media && owner_->pipes.swap(*redirect.pipe)) return;
    if (owner_) replace_pipe(*redirect.pipe); // a sink may have ended the sub-task
}

// Has the dispatcher open a new pipe in place of this one, unless its resource has failed.
void CP2sSubTask::replace_pipe(server_pipe& pipe) {
    server_pipe_manager& pipes = owner_->pipes; // a sink may end the sub-task
    pipes.remove(&pipe);
    if (pipe.resource().is_active()) pipes.redispatch(pipe.resource());
}

void CP2sSubTask::on_pipe_failed(server_pipe& pipe) {
    if (!owner_->pipes.contains(&pipe)) return;
    if (pipe.resource().is_origin()) owner_->origin->on_origin_pipe_closed(pipe);
    hand_back(pipe);
}

void CP2sSubTask::hand_back(server_pipe& pipe) {
    if (!owner_) return;
    pipe.resource().count_failure();
    owner_->pipes.remove(&pipe);
}

} // namespace ferrant
