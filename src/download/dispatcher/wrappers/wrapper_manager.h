#pragma once

#include "download/dispatcher/dispatcher.h"
#include "download/dispatcher/statistics/task_statistics.h"
#include "download/dispatcher/wrappers/resource_wrapper.h"

#include <map>

namespace wendle {

// The wrappers of one task's resources and pipes, by the task engine's interface pointers and in their order.
// A resource or pipe that it does not know is ignored.
//
// A wrapper is out of the lists before its resource or pipe hears of the removal, so the task engine may call
// back from there. The owner keeps the manager alive during each call.
class wrapper_manager {
public:
    // The pipes' notices go to `notices`, and what there is to say of a removed resource to `statistics`.
    wrapper_manager(dispatcher& notices, const dispatch_set_info_getter& settings,
                    task_statistics& statistics)
        : notices_(notices), settings_(settings), statistics_(statistics) {}
    wrapper_manager(const wrapper_manager&) = delete;
    wrapper_manager& operator=(const wrapper_manager&) = delete;
    ~wrapper_manager();

    dispatcher& notices() const { return notices_; }
    const dispatch_set_info_getter& settings() const { return settings_; }

    // Does nothing for a resource that is known already.
    void add_resource(IResource* resource);
    // Each closes the pipes of resources and forgets them. Abandoning first makes them failed.
    void remove_resource(IResource* resource);
    void keep_only(IResource* kept);
    void abandon_resource(IResource* resource);
    void abandon_others(IResource* kept);

    // Adopts a pipe. Returns false if its resource is unknown or may not have another.
    bool add_pipe(IDataPipe* pipe, bool connected);
    // Each forgets a pipe. Removing also has its resource close it.
    void remove_pipe(IDataPipe* pipe);
    void detach_pipe(IDataPipe* pipe);

    // Each returns a copy that keeps the wrappers alive, also those that are removed meanwhile.
    resource_wrappers all_resource_wrappers() const;
    pipe_wrappers all_pipe_wrappers() const;

    bool contains(IResource* resource) const { return resources_.contains(resource); }
    std::size_t resource_count() const { return resources_.size(); }
    std::size_t pipe_count() const { return pipes_.size(); }
    std::size_t resource_pipe_count(IResource* resource) const;

    // Whether the last pass let pipes ask for the whole file, because its end was unknown. It outlasts the
    // range dispatcher, which may be replaced before the next pass.
    bool has_asked_for_all = false;

    // For resource_wrapper, which owns the pipes' wrappers.
    void register_pipe(data_pipe_wrapper& wrapper) { pipes_.emplace(&wrapper.pipe(), &wrapper); }
    void unregister_pipe(data_pipe_wrapper& wrapper) { pipes_.erase(&wrapper.pipe()); }

private:
    // Each returns null if there is none.
    std::shared_ptr<resource_wrapper> find(IResource* resource) const;
    com_ptr<data_pipe_wrapper> find(IDataPipe* pipe) const;

    dispatcher& notices_;
    const dispatch_set_info_getter& settings_;
    task_statistics& statistics_;
    std::map<IResource*, std::shared_ptr<resource_wrapper>> resources_;
    std::map<IDataPipe*, data_pipe_wrapper*> pipes_;
};

} // namespace wendle
