#pragma once

#include "download/tasks/sub_task/p2s_sub_task.h"
#include "download/tasks/sub_task/p2sp_data_output_imp.h"
#include "download/tasks/sub_task/sub_task_events.h"
#include "download/tasks/sub_task/sub_task_parameters.h"
#include "plugin_support/base/speed_calculator.h"

namespace ferrant {

// The servers of one run of a P2SP sub-task, with their pipes in the caller's dispatcher. Mirrors that are
// added before the size is known wait for it, and so does the origin's pipe. Frame thread only.
class sub_task_servers final : private p2sp_task_info, private origin_pipe_judge {
public:
    sub_task_servers(std::shared_ptr<sub_task_parameters> parameters, sub_task_events& events);

    // Begins with the origin, if there is one.
    void start();
    // Takes every server out of the dispatcher, for good. The figures stay. A pipe or the dispatcher may be
    // calling, so destroy the object only later.
    void close();

    // Each does nothing after `close`.

    // Leaves out the servers that it has already. Returns the number of the others.
    std::size_t add(const std::vector<com_ptr<server_resource>>& servers);
    // `text` is that of a server_resource.
    void remove(std::string_view text);
    void drop_mirrors();
    // Drops the servers that have a file of another size. Call it when the parameters' size has changed.
    void on_size_changed();
    // Returns the size that the waiting pipe of the origin has announced, or 0 if none waits.
    std::uint64_t waiting_size() const { return held_pipe_ ? held_pipe_->announced_size() : 0; }

    CP2sSubTask* part() const { return part_.get(); } // null before it has a server
    const server_res_store& store() const { return store_; }
    const resource_info_ex& info() const { return info_; }
    std::uint64_t speed() { return speed_.get_speed(); }
    bool has_data_started() const { return has_data_started_; }
    bool is_exhausted() const;

private:
    source_statistics get_source_statistics() const override { return {}; }
    peer_counts get_peer_counts() const override { return {}; }
    std::uint32_t get_query_flags() const override { return 0; }
    std::string get_text() const override { return {}; }
    void offer_resources(const std::vector<com_ptr<IResource>>&) override {}
    void on_bytes_received(server_pipe&, std::uint64_t count) override;
    void mark_data_started() override { has_data_started_ = true; }

    void on_origin_pipe_size(server_pipe& pipe, std::uint64_t size) override;
    void on_origin_pipe_closed(server_pipe& pipe) override;
    bool accepts_parts() const override { return parameters_->mode == sub_task_parameters::flash_mode; }

    void make_part();
    void judge_held_pipe();

    const std::shared_ptr<sub_task_parameters> parameters_;
    sub_task_events& events_;
    const com_ptr<IDataOutput> output_;
    bool is_closed_ = false;
    bool has_data_started_ = false;
    plugin_support::speed_calculator speed_{200, 25}; // over 5 s

    resource_info_ex info_;
    server_pipe_manager pipes_;
    server_res_store store_;
    com_ptr<CP2sSubTask> part_;
    std::vector<com_ptr<server_resource>> waiting_; // for the size
    com_ptr<server_pipe> held_pipe_;
};

} // namespace ferrant
