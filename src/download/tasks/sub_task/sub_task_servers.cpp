#include "download/tasks/sub_task/sub_task_servers.h"

#include "interfaces/tasks/task.h"

namespace ferrant {
namespace {

void prepare_for_parts(server_resource& server) {
    server.options.flash_version = "9,0,124,0";
    server.classify_url();
}

// Returns the part of the caller's file that the servers may deliver. A sub-task by URL has all of it, and
// may still learn another size.
range window_of(const sub_task_parameters& parameters) {
    const bool has_end = parameters.size != 0 && !parameters.has_origin();
    return {parameters.start, has_end ? parameters.size : range::open};
}

} // namespace

sub_task_servers::sub_task_servers(std::shared_ptr<sub_task_parameters> parameters, sub_task_events& events)
    : parameters_(std::move(parameters)), events_(events),
      output_(platform::make_object<p2sp_data_output_imp>(parameters_->output, parameters_->start)),
      info_(parameters_->lock), pipes_(nullptr, window_of(*parameters_)),
      store_({info_, parameters_->resources, pipes_, nullptr},
             parameters_->has_origin()
                 ? platform::make_object<server_resource>(parameters_->url, parameters_->referrer, true)
                 : nullptr) {}

void sub_task_servers::start() {
    server_resource* const origin = store_.origin_resource();
    if (!origin) return;
    if (accepts_parts()) prepare_for_parts(*origin);
    make_part();
}

void sub_task_servers::make_part() {
    if (part_ || is_closed_) return;
    part_ = com_ptr<CP2sSubTask>::attach(new CP2sSubTask({.size = parameters_->size,
                                                          .channel = parameters_->channel,
                                                          .output = *output_,
                                                          .pipes = pipes_,
                                                          .store = store_,
                                                          .task = *this,
                                                          .origin = this}));
    part_->SetSpeedLimit(ITask::download_limit, parameters_->download_limit.get());
    part_->Start();
    events_.raise(&IP2spSubTaskEvents::OnSubTaskAdded, static_cast<ISubTask*>(part_.get()));
    if (!is_closed_) store_.set_dispatcher(parameters_->dispatcher.get());
}

void sub_task_servers::close() {
    if (std::exchange(is_closed_, true)) return;
    held_pipe_ = nullptr;
    waiting_.clear();
    if (!part_) return;
    if (server_resource* const origin = store_.origin_resource()) store_.withdraw(origin->text());
    part_->detach();
    store_.set_dispatcher(nullptr);
    events_.raise(&IP2spSubTaskEvents::OnSubTaskRemoved, static_cast<ISubTask*>(part_.get()));
}

std::size_t sub_task_servers::add(const std::vector<com_ptr<server_resource>>& servers) {
    if (is_closed_ || servers.empty()) return 0;
    if (parameters_->size == 0) {
        waiting_.insert(waiting_.end(), servers.begin(), servers.end());
        return servers.size();
    }
    make_part();
    if (is_closed_) return 0;
    if (accepts_parts())
        for (const com_ptr<server_resource>& server : servers) prepare_for_parts(*server);
    return store_.add_and_dispatch(servers);
}

void sub_task_servers::remove(std::string_view text) {
    std::erase_if(waiting_, [&](const auto& server) { return server->text() == text; });
    if (!is_closed_) store_.withdraw(text);
}

void sub_task_servers::drop_mirrors() {
    waiting_.clear();
    if (!is_closed_) store_.drop_foreign_resources();
}

void sub_task_servers::on_size_changed() {
    if (is_closed_) return;
    const std::uint64_t size = parameters_->size;
    if (part_) part_->set_size(size);
    judge_held_pipe();
    if (!accepts_parts())
        for (const com_ptr<server_resource>& server : std::vector(store_.resources()))
            if (server->size() != 0 && server->size() != size) store_.withdraw(server->text());
    add(std::exchange(waiting_, {}));
}

bool sub_task_servers::is_exhausted() const {
    return is_closed_ || (pipes_.size() == 0 && waiting_.empty() && store_.all_failed());
}

void sub_task_servers::on_bytes_received(server_pipe&, std::uint64_t count) {
    speed_.add_bytes(static_cast<std::uint32_t>(count));
}

void sub_task_servers::on_origin_pipe_size(server_pipe& pipe, std::uint64_t size) {
    const com_ptr<IUnknown> alive = events_.hold();
    held_pipe_ = &pipe;
    pipe.pause();
    events_.raise(&IP2spSubTaskEvents::OnPipeFileSize, static_cast<IDataPipe*>(&pipe), size);
    if (parameters_->size != 0) judge_held_pipe();
}

void sub_task_servers::on_origin_pipe_closed(server_pipe& pipe) {
    const com_ptr<IUnknown> alive = events_.hold();
    if (held_pipe_ == &pipe) held_pipe_ = nullptr;
    events_.raise(&IP2spSubTaskEvents::OnPipeFileSize, static_cast<IDataPipe*>(&pipe), ~std::uint64_t{0});
}

void sub_task_servers::judge_held_pipe() {
    const com_ptr<server_pipe> pipe = std::exchange(held_pipe_, nullptr);
    if (!pipe) return;
    pipe->resume();
    if (pipe->announced_size() == parameters_->size)
        part_->accept_pipe(*pipe);
    else
        part_->refuse_pipe(*pipe);
}

} // namespace ferrant
