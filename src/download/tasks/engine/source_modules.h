#pragma once

#include "download/hub_protocol/hub_info.h"
#include "download/tasks/engine/task_inputs.h"
#include "interfaces/tasks/peer_modules.h"

namespace ferrant {

// The parts of one run that fetch its file from peers, over BitTorrent and over eMule. Only optional modules
// of the host can make them; without those, everything here does nothing. Frame thread only.
class source_modules {
public:
    class listener {
    public:
        virtual void on_sub_task_created(ISubTask& sub_task) = 0;
        virtual void on_sub_task_closed(ISubTask& sub_task) = 0;

    protected:
        ~listener() = default;
    };
    // What the parts use of the run.
    struct connections {
        IDispatcherBridge* dispatcher;
        IDataOutput* output;
        ISpeedLimit* download_limit;
        IP2pQueryResParam* task;
    };

    source_modules(const task_information& info, const task_parameters& parameters, task_inputs& inputs,
                   listener& owner)
        : info_(info), parameters_(parameters), inputs_(inputs), owner_(owner) {}

    // Has each enabled module make its part of a file whose ids the hub has named.
    void bring_in(const hub_info& file, const connections& run);
    // `kind` is an ITask::module_kind.
    void close(std::uint32_t kind);
    void close_all();
    // Returns null if there is none.
    IPeerSubTask* part(std::uint32_t kind) const { return parts_[kind - ITask::peer_module].get(); }

    // Returns true if a part may still bring bytes.
    bool is_active() const;
    // Takes a source from the module that it belongs to.
    void remove_source(std::int32_t resource_kind, tagSTRING text) const;

    // Returns the bytes of all parts, also of those that were closed.
    resource_info_ex::totals totals() const;
    // Sums and lists over the present parts.
    task_statistics statistics() const;
    std::vector<pipe_info> sources() const;
    // Returns what the peers' part says; after it has been closed, what it said last.
    source_statistics peer_statistics() const;
    bool has_hub_result() const;
    bool has_tracker_result() const;

    // Tells the peer module that it may offer a completed file.
    static void announce(const task_information& completed, const task_parameters& parameters);

private:
    struct module;

    com_ptr<IPeerSubTask> create(const module& made, const hub_info& file, const connections& run) const;
    std::int64_t peer_record_value(std::string_view name) const;

    const task_information& info_;
    const task_parameters& parameters_;
    task_inputs& inputs_;
    listener& owner_;
    std::array<com_ptr<IPeerSubTask>, 3> parts_; // by module_kind
    source_statistics last_statistics_{};        // of the peers' part
    resource_info_ex::totals closed_totals_;     // of the parts that were closed
};

} // namespace ferrant
