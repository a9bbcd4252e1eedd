#include "download/tasks/engine/pipe_supervisor.h"

#include "download/tasks/engine/engine_states.h"
#include "download/tasks/engine/task_ids.h"
#include "download/tasks/sub_task/pipe_answers.h"
#include "plugin_support/base/assertion.h"

namespace ferrant {

void pipe_supervisor::set_cid_search() {
    is_cid_search_ = true;
    files_.set_created_by_cid();
}

void pipe_supervisor::on_pipe_size(server_pipe& pipe, std::uint64_t size) {
    const server_resource& resource = pipe.resource();
    if (!pipes_.contains(&pipe) || !resource.is_active()) return;
    switch (files_.set_file_size(size, pipe.is_page())) {
    case size_verdict::changed: reset_content(&pipe); [[fallthrough]];
    case size_verdict::accept: accept_pipe(pipe); break;
    case size_verdict::refuse: pipe_mismatch(pipe, size); break;
    case size_verdict::wait:
        held_pipe_ = &pipe;
        pipe.pause();
        break;
    }
    report_origin_size(resource, size);
    run_.on_origin_answered();
}

void pipe_supervisor::accept_pipe(server_pipe& pipe) {
    debug_assert(pipe.announced_size() == file_.get_file_size());
    info_.is_data_started = true;
    info_.state = result_state::data_flowing;
    if (pipe.resource().supports_ranges()) run_.on_size_accepted();
    let_pipe_read(pipe, file_.get_file_size());
}

void pipe_supervisor::pipe_mismatch(server_pipe& pipe, std::uint64_t size) {
    const server_resource& resource = pipe.resource();
    const bool is_doubtful = size == 0 || size < parameters_.small_size_limit || is_cid_search_;
    if (info_.error.failure_class == no_failure_class) {
        info_.error.failure_class = is_doubtful ? failure_doubtful_size : failure_other_size;
        report_state(info_.channel, size == 0     ? state::no_size_refused
                                    : is_doubtful ? state::small_size_refused
                                                  : state::other_size_refused);
    }
    pipe.refuse_size();
    if (!resource.is_active()) {
        // Error pages are small and have no ranges. Files of a small or unknown size may hold one themselves.
        // But a proxy that checks what it passes on may name neither size nor type for the file either.
        const bool may_be_error_page =
            is_doubtful && !resource.supports_ranges() && (size != 0 || (pipe.is_page() && pipe.has_type()));
        is_content_outdated_ = !may_be_error_page || file_.get_file_size() < parameters_.small_size_limit;
    }
    pipes_.remove(&pipe);
}

void pipe_supervisor::report_origin_size(const server_resource& origin, std::uint64_t size) {
    info_.origin_supports_ranges = origin.supports_ranges();
    if (size != 0)
        report_state(info_.channel, state::origin_size, size);
    else
        report_state(info_.channel, state::origin_without_size);
}

// Starts the file over. The other pipes go first: they are in the middle of the old file.
void pipe_supervisor::reset_content(const server_pipe* announcer) {
    pipes_.remove_all_but(announcer);
    files_.reset_files();
    reset_ids(info_, parameters_.url.get());
    info_.is_data_started = false;
    run_.on_content_reset();
}

void pipe_supervisor::on_end_of_stream(server_pipe& pipe) {
    if (!pipes_.contains(&pipe) || file_.is_size_known()) return;
    if (!file_.get_received().intersects(pipe.ranges())) return files_.set_size_from_downloaded();
    // An earlier try came further than this body goes, so it was of another file.
    reset_content(nullptr);
    pipes_.redispatch(pipe.resource());
}

void pipe_supervisor::on_pipe_closed(server_pipe& pipe) {
    if (!pipes_.contains(&pipe)) return;
    info_.origin_supports_ranges = pipe.resource().supports_ranges();
    pipes_.remove(&pipe);
}

void pipe_supervisor::on_redirect(const redirect_record& redirect) {
    if (!pipes_.contains(redirect.pipe.get())) return;
    server_resource& resource = redirect.pipe->resource();
    resource.take_redirect(redirect);
    pipes_.remove(redirect.pipe.get());
    if (!resource.is_rtsp()) {
        info_.url_text.set(resource.current_url().to_string());
        if (is_mms(parameters_.url.get())) set_ids_from_url(info_, resource.current_url());
        run_.on_origin_redirected(resource.current_url());
        pipes_.redispatch(resource);
    } else if (has_files() && is_cid_search_) {
        resource.set_dispatch_state(p2sp_resource::FAILED);
    } else {
        run_.on_stream_redirect(redirect);
    }
}

bool pipe_supervisor::resume_held_pipe() {
    const com_ptr<server_pipe> pipe = std::exchange(held_pipe_, nullptr);
    if (!pipes_.contains(pipe.get())) return false;
    pipe->resume();
    if (const std::uint64_t size = pipe->announced_size(); size != file_.get_file_size()) {
        files_.set_known_size(size);
        if (has_files() || !file_.get_received().ranges().empty()) reset_content(pipe.get());
    }
    accept_pipe(*pipe);
    return true;
}

void pipe_supervisor::take_hub_size(std::uint64_t size) {
    const std::uint64_t before = file_.get_file_size();
    files_.set_known_size(size);
    if (before != 0 && before != size) reset_content(nullptr);
    const com_ptr<server_pipe> pipe = std::exchange(held_pipe_, nullptr);
    if (!pipes_.contains(pipe.get())) return;
    pipe->resume();
    if (pipe->announced_size() == size)
        accept_pipe(*pipe);
    else
        pipe_mismatch(*pipe, pipe->announced_size());
}

void pipe_supervisor::revive_origin(server_resource& origin) {
    if (origin.is_active()) return;
    origin.set_dispatch_state(p2sp_resource::IDLE);
    is_content_outdated_ = false;
    if (!file_.is_size_known() || origin.size() == file_.get_file_size()) return;
    files_.set_known_size(origin.size());
    reset_content(nullptr);
}

} // namespace ferrant
