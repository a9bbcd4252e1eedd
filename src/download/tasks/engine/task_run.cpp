#include "download/tasks/engine/task_run.h"

#include "download/pipes/url_for_log.h"
#include "download/tasks/engine/engine_states.h"

namespace ferrant {
namespace {

template <class T, class... Arguments>
com_ptr<T> make_counted(Arguments&&... arguments) {
    return com_ptr<T>::attach(new T(std::forward<Arguments>(arguments)...));
}

template <class T>
T& object_as(std::intptr_t object) {
    return *reinterpret_cast<T*>(object);
}

} // namespace

task_run::task_run(listener& engine, engine_owner& owner, task_information& info, task_parameters& parameters)
    : engine_(engine), owner_(&owner), info_(info), parameters_(parameters),
      store_({info.resources, parameters.resources, pipes_, this},
             platform::make_object<server_resource>(parameters.url.get(), parameters.referrer.get(), true)),
      files_(make_counted<data_file_manager>(info, parameters, static_cast<asyn_message_handler&>(*this),
                                             store_)),
      output_(make_counted<task_output>(*files_)),
      view_(make_counted<dispatcher_view>(dispatcher_view::task_parts{info, priority_, *files_})) {}

task_run::~task_run() {
    owner_ = nullptr;
    close();
    output_->detach();
}

bool task_run::create_dispatcher() {
    dispatcher_ = create_dispatcher_bridge(*view_, *view_, *view_, *view_);
    return dispatcher_.has_value();
}

void task_run::start_fetching() {
    if (parameters_.is_continued_task)
        (*dispatcher_)->SetDispatchParam(calc_block_size(file_.get_file_size()));
    else
        (*dispatcher_)->SetOptionFlag(parameters_.is_prev_download);
    if (parameters_.mode == resource_mode::origin_only)
        report_state(info_.channel, state::single_source, url_for_log(origin().url()));
    const class_limits retries = parameters_.resources.get_limits(resource_setting::dispatcher_class);
    (*dispatcher_)->SetOriginRetry(retries.first, retries.second);
    origin().options.user_agent = parameters_.user_agent;
    apply_mode_value();
    files_->set_hub_done(); // nobody asks it, and small files would wait for its answer
    store_.set_dispatcher(dispatcher_->get());
}

void task_run::fetch_whole_file() {
    if (parameters_.mode == resource_mode::origin_only && !supervisor_.resume_held_pipe())
        supervisor_.revive_origin(origin());
    apply_mode_value();
    files_->prepare_after_mode_change();
    (*dispatcher_)->SetOptionFlag(false);
    pipes_.redispatch(origin());
}

void task_run::apply_mode_value() {
    origin().set_mode_value(parameters_.mode_value);
    origin().mark_dispatched();
    (*dispatcher_)->SetOriginThreadCount(parameters_.mode_value);
}

void task_run::request_cid() {
    if (file_.holds_cid_samples())
        files_->compute_local_cid();
    else if (file_.is_size_known())
        priority_.add(get_cid_ranges(file_.get_file_size()).ranges());
}

bool task_run::no_source_left() const {
    return pipes_.size() == 0 && store_.all_failed() && !file_.is_complete();
}

void task_run::drop_dispatcher() {
    view_->detach();
    const std::optional<dispatcher_bridge> dropped = std::exchange(dispatcher_, std::nullopt);
    if (!dropped) return;
    dropped->remove_all_resources();
    store_.set_dispatcher(nullptr);
}

void task_run::close() {
    drop_dispatcher();
    inputs_.release();
    files_->close_files();
    asyn_message_handler::close();
}

void task_run::on_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    on_file_message(type, object, argument);
    on_pipe_message(type, object, argument);
    on_message_canceled(type, object, argument);
}

void task_run::on_message_canceled(std::uint32_t type, std::intptr_t object, std::intptr_t) {
    if (type == message_blocks_checked) delete &object_as<block_check_record>(object);
    free_pipe_message(type, object);
}

void task_run::on_file_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    switch (type) {
    case message_first_write: return owner_->on_file_size(file_.get_file_size());
    case message_file_result:
        return engine_.on_file_result(static_cast<file_operation>(object), static_cast<task_error>(argument));
    case message_blocks_checked: return inputs_.on_blocks_checked();
    case message_writes_done: return engine_.on_writes_done();
    case message_complete:
        // If an earlier message has taken bytes back, this one comes again.
        if (files_->is_complete()) engine_.on_file_complete();
        return;
    }
}

void task_run::on_pipe_message(std::uint32_t type, std::intptr_t object, std::intptr_t argument) {
    switch (type) {
    case message_pipe_size: {
        const auto& [pipe, size] = object_as<pipe_size_record>(object);
        return supervisor_.on_pipe_size(*pipe, size);
    }
    case message_pipe_idle:
    case message_dispatch_again: {
        auto& pipe = object_as<server_pipe>(object);
        return supervisor_.on_pipe_size(pipe, pipe.resource().size());
    }
    case message_end_of_stream: return supervisor_.on_end_of_stream(object_as<server_pipe>(object));
    case message_redirect: return supervisor_.on_redirect(object_as<redirect_record>(object));
    case message_pipe_closed: return supervisor_.on_pipe_closed(object_as<server_pipe>(object));
    case message_bytes_received:
        return files_->record().statistic.add_named(object_as<server_pipe>(object).resource().text(),
                                                    static_cast<std::uint64_t>(argument));

    case message_get_limiter: object_as<speed_limit_interface*>(object) = &engine_.download_limiter(); return;
    case message_get_channel: object_as<task_event_channel*>(object) = &info_.channel; return;
    case message_get_connect_info:
        object_as<IConnectInfo*>(object) = com_ptr(info_.channel.get()).detach();
        return;
    case message_get_speed_limit:
        object_as<ISpeedLimit*>(object) = com_ptr(engine_.download_limiter().get()).detach();
        return;
    case message_get_output: object_as<IDataOutput*>(object) = com_ptr(output()).detach(); return;
    }
}

void task_run::on_pipe_created(IDataPipe* pipe) {
    if (owner_) owner_->on_pipe_created(*pipe);
}

void task_run::on_pipe_closed(IDataPipe* pipe) {
    if (owner_) owner_->on_pipe_closed(*pipe);
}

void task_run::on_size_accepted() {
    (*dispatcher_)->SetDispatchParam(calc_block_size(file_.get_file_size()));
}

void task_run::on_content_reset() {
    priority_.clear();
    inputs_.on_files_reset();
    owner_->on_content_reset();
}

} // namespace ferrant
