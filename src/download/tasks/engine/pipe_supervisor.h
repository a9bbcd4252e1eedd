#pragma once

#include "download/pipes/pipe_messages.h"
#include "download/pipes/server_pipe_manager.h"
#include "download/tasks/data_file/data_file_manager.h"

namespace ferrant {

// Answers the pipes of a run's origin; those of the mirrors belong to its P2S sub-task. A pipe passes on no
// data until the size that it announces has been judged, so that the files never get bytes of two sizes.
// Messages of a pipe that has been removed are ignored.
class pipe_supervisor {
public:
    // What the answers mean for the rest of the run.
    class listener {
    public:
        virtual void on_size_accepted() = 0;
        // The files have forgotten all that was received.
        virtual void on_content_reset() = 0;
        // The resource now has a URL that only a media task can serve, and the run must end.
        virtual void on_stream_redirect(const redirect_record& redirect) = 0;
        virtual void on_origin_answered() = 0;
        virtual void on_origin_redirected(const plugin_support::url_record& url) = 0;

    protected:
        ~listener() = default;
    };

    // All must outlive it.
    pipe_supervisor(task_information& info, const task_parameters& parameters, server_pipe_manager& pipes,
                    data_file_manager& files, listener& run)
        : info_(info), parameters_(parameters), pipes_(pipes), files_(files), run_(run) {}

    void set_cid_search();

    void on_pipe_size(server_pipe& pipe, std::uint64_t size);
    void on_end_of_stream(server_pipe& pipe);
    void on_pipe_closed(server_pipe& pipe);
    void on_redirect(const redirect_record& redirect);

    // Believes the size of the pipe that waits for the hub. Returns false if none does.
    bool resume_held_pipe();
    // Takes the size that the hub has named, for which the pipe that waits must have the right file. What was
    // received of a file of another size is dropped.
    void take_hub_size(std::uint64_t size);
    // Gives a failed origin another chance, with the size that it has reported.
    void revive_origin(server_resource& origin);

    // Returns true if the origin has failed because it now has a file of another size. Every run that
    // continued these files would fail in the same way.
    bool is_content_outdated() const { return is_content_outdated_; }

private:
    void accept_pipe(server_pipe& pipe);
    void pipe_mismatch(server_pipe& pipe, std::uint64_t size);
    void report_origin_size(const server_resource& origin, std::uint64_t size);
    void reset_content(const server_pipe* announcer);
    bool has_files() const { return file_.is_created() || files_.is_creation_pending(); }

    task_information& info_;
    const file_information& file_ = *info_.file_info_ptr();
    const task_parameters& parameters_;
    server_pipe_manager& pipes_;
    data_file_manager& files_;
    listener& run_;

    com_ptr<server_pipe> held_pipe_; // paused until the hub has answered; it may have been removed since
    bool is_cid_search_ = false;
    bool is_content_outdated_ = false;
};

} // namespace ferrant
