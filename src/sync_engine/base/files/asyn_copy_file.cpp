#include "sync_engine/base/files/asyn_copy_file.h"

#include "platform/error.h"
#include "platform/files/file.h"
#include "sync_engine/base/files/file_util.h"

#include <algorithm>

namespace halvesta {
namespace {

constexpr std::int32_t cancelled = -1;

bool can_be_copied(const std::pair<file_path, file_path>& file) {
    const auto& [source, target] = file;
    return source.is_absolute() && target.is_absolute() && source != target && file_util::path_exists(source);
}

} // namespace

CAsynCopyFile::~CAsynCopyFile() {
    Stop();
    cancel_pending();
}

bool CAsynCopyFile::CopyAsync(IAsynIoOperation* operation, const file_path& source, const file_path& target) {
    return CopyFilesAsync(operation, {source}, {target});
}

bool CAsynCopyFile::CopyFilesAsync(IAsynIoOperation* operation, const std::vector<file_path>& sources,
                                   const std::vector<file_path>& targets) {
    if (!operation || sources.empty() || sources.size() != targets.size()) return false;
    copy_job job{operation, {}};
    for (std::size_t i = 0; i < sources.size(); ++i) job.files.emplace_back(sources[i], targets[i]);
    if (!std::ranges::all_of(job.files, can_be_copied) || !ensure_started()) return false;
    const plugin_support::scoped_lock guard(jobs_lock_);
    jobs_.push_back(std::move(job));
    return platform::set_event(job_event_.get());
}

void CAsynCopyFile::Stop() {
    cancel_requested_ = true;
    stop_and_wait();
}

void CAsynCopyFile::cancel_pending() {
    while (const auto job = dequeue()) complete_job(*job, cancelled);
}

bool CAsynCopyFile::stop_requested() const {
    return platform::wait(stop_event(), 0) == platform::wait_status::signalled;
}

void CAsynCopyFile::run() {
    const platform::handle wake[] = {stop_event(), job_event_.get()};
    for (;;) {
        const platform::wait_result woken = platform::wait_any(wake);
        if (woken.status != platform::wait_status::signalled || wake[woken.index] == stop_event()) return;
        while (!cancel_requested_) {
            const auto job = dequeue();
            if (!job) break;
            complete_job(*job, copy_files(*job));
        }
    }
}

bool CAsynCopyFile::ensure_started() {
    if (!is_finished()) return true;
    cancel_requested_ = false;
    return start();
}

std::optional<CAsynCopyFile::copy_job> CAsynCopyFile::dequeue() {
    const plugin_support::scoped_lock guard(jobs_lock_);
    if (jobs_.empty()) return std::nullopt;
    copy_job job = std::move(jobs_.front());
    jobs_.pop_front();
    return job;
}

std::int32_t CAsynCopyFile::copy_files(const copy_job& job) const {
    const auto not_cancelled = [this](std::uint64_t, std::uint64_t) { return !cancel_requested_; };
    for (const auto& [source, target] : job.files) {
        if (!file_util::create_directory_tree(target.dir_name())) return cancelled;
        if (platform::copy_file(source.utf8(), target.utf8(), platform::if_exists::fail, not_cancelled))
            continue;
        const std::uint32_t error = platform::last_error();
        return error == platform::request_aborted ? cancelled : static_cast<std::int32_t>(error);
    }
    return cancel_requested_ ? cancelled : 0;
}

void CAsynCopyFile::complete_job(const copy_job& job, std::int32_t error) const {
    job.operation->SetIoResult(error, 0);
    frame_->PostCompletion(job.operation.get());
}

} // namespace halvesta
