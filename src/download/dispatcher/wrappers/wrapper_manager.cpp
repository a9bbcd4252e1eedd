#include "download/dispatcher/wrappers/wrapper_manager.h"

#include "plugin_support/base/assertion.h"

namespace wendle {

wrapper_manager::~wrapper_manager() {
    while (!resources_.empty()) remove_resource(resources_.begin()->first);
    debug_assert(pipes_.empty());
}

void wrapper_manager::add_resource(IResource* resource) {
    if (!contains(resource))
        resources_.emplace(resource, std::make_shared<resource_wrapper>(resource, *this));
}

void wrapper_manager::remove_resource(IResource* resource) {
    const auto entry = resources_.extract(resource);
    if (!entry) return;
    statistics_.add_resource(*entry.mapped());
    entry.mapped()->detach();
}

void wrapper_manager::keep_only(IResource* kept) {
    for (const auto& wrapper : all_resource_wrappers())
        if (&wrapper->resource() != kept) remove_resource(&wrapper->resource());
}

void wrapper_manager::abandon_resource(IResource* resource) {
    const auto wrapper = find(resource); // keeps the resource alive
    if (!wrapper) return;
    resource->Abandon();
    remove_resource(resource);
}

void wrapper_manager::abandon_others(IResource* kept) {
    for (const auto& wrapper : all_resource_wrappers())
        if (&wrapper->resource() != kept) abandon_resource(&wrapper->resource());
}

bool wrapper_manager::add_pipe(IDataPipe* pipe, bool connected) {
    if (pipes_.contains(pipe)) return true;
    com_ptr<IResource> resource;
    pipe->GetResource(resource.out());
    const auto owner = find(resource.get());
    const auto wrapper = owner ? owner->wrap_pipe(pipe) : nullptr;
    if (wrapper && connected) wrapper->set_connected();
    return static_cast<bool>(wrapper);
}

void wrapper_manager::remove_pipe(IDataPipe* pipe) {
    if (const auto wrapper = find(pipe)) wrapper->resource().remove_pipe_wrapper(*wrapper);
}

void wrapper_manager::detach_pipe(IDataPipe* pipe) {
    if (const auto wrapper = find(pipe)) wrapper->resource().detach_pipe_wrapper(*wrapper);
}

resource_wrappers wrapper_manager::all_resource_wrappers() const {
    resource_wrappers all;
    all.reserve(resources_.size());
    for (const auto& [resource, wrapper] : resources_) all.push_back(wrapper);
    return all;
}

pipe_wrappers wrapper_manager::all_pipe_wrappers() const {
    pipe_wrappers all;
    all.reserve(pipes_.size());
    for (const auto& [pipe, wrapper] : pipes_) all.push_back(wrapper);
    debug_assert(std::ranges::none_of(all, &data_pipe_wrapper::removed));
    return all;
}

std::size_t wrapper_manager::resource_pipe_count(IResource* resource) const {
    const auto wrapper = find(resource);
    return wrapper ? wrapper->pipe_count() : 0;
}

std::shared_ptr<resource_wrapper> wrapper_manager::find(IResource* resource) const {
    const auto found = resources_.find(resource);
    return found == resources_.end() ? nullptr : found->second;
}

com_ptr<data_pipe_wrapper> wrapper_manager::find(IDataPipe* pipe) const {
    const auto found = pipes_.find(pipe);
    return found == pipes_.end() ? nullptr : found->second;
}

} // namespace wendle
