/*
 * Keeps the list of pipes and tells an observer when one enters or leaves it. Outside the
 * destructor, a pipe leaves through `close`, which erases it, retires it and then reports it;
 * `remove` and `swap` turn to the dispatcher first. Outside calls may lead back here, so the code
 * holds its own references and loops over copies where the list can change.
 */
#include "download/pipes/server_pipe_manager.h"

#include "interfaces/dispatcher/dispatcher_pipe_swap.h"
#include "plugin_support/base/assertion.h"

#include <algorithm>

namespace ferrant {

server_pipe_manager::~server_pipe_manager() {
    // The list is emptied before the first pipe retires, so a `close` that comes back from there
    // finds nothing and tells no observer.
    for (const com_ptr<server_pipe>& pipe : std::exchange(pipes_, {})) pipe->retire();
    dispatcher_ = nullptr; // while the manager is whole: a dispatcher that ends closes its pipes
    debug_assert(pipes_.empty());
}

bool server_pipe_manager::contains(const server_pipe* pipe) const {
    return std::ranges::count(pipes_, pipe, &com_ptr<server_pipe>::get) != 0;
}

void server_pipe_manager::remove(server_pipe* pipe) {
    if (!contains(pipe)) return;
    // The list's reference may go during `RemovePipe`; this one keeps the pointer valid for
    // `close`, which ignores a pipe that has already left.
    const com_ptr<server_pipe> alive(pipe);
    if (const com_ptr<IDispatcherBridge> dispatcher = dispatcher_) dispatcher->RemovePipe(pipe);
    close(pipe); // if the dispatcher did not know it
}

void server_pipe_manager::remove_all_but(const server_pipe* kept) {
    for (const com_ptr<server_pipe>& pipe : std::vector(pipes_))
        if (pipe != kept) remove(pipe.get());
}

bool server_pipe_manager::swap(server_pipe& pipe) {
    const auto dispatcher = dispatcher_.as<IDispatcherPipeSwap>();
    com_ptr<IDataPipe> made;
    if (!dispatcher || failed(pipe.resource().CreatePipe(made.out()))) return false;
    const com_ptr<server_pipe> alive(&pipe);
    const bool is_swapped = dispatcher->SwapPipe(&pipe, made.get()) == S_OK;
    // Exactly one of the two pipes goes: the old one after a swap, otherwise the new one, so the
    // resource does not keep both.
    close(is_swapped ? &pipe : made.get());
    return is_swapped;
}

void server_pipe_manager::redispatch(server_resource& resource) {
    if (const com_ptr<IDispatcherBridge> dispatcher = dispatcher_) dispatcher->AddResource(&resource);
}

void server_pipe_manager::add(com_ptr<server_pipe> pipe) {
    pipes_.push_back(pipe);
    server_resource& resource = pipe->resource();
    // The count includes the new pipe, which is already in the list: 1 for a resource's first.
    resource.note_pipe_count(pipes_of(resource).size());
    if (pipe_observer* const observer = observer_of(*pipe)) observer->on_pipe_created(pipe.get());
}

void server_pipe_manager::close(IDataPipe* pipe) {
    const auto found = std::ranges::find_if(pipes_, [&](const auto& held) { return held.get() == pipe; });
    if (found == pipes_.end()) return;
    // Taken out before `retire`, so that a nested call for the same pipe ends at the search above.
    // The reference lasts until the observer has returned.
    const com_ptr<server_pipe> closed = std::move(*found);
    pipes_.erase(found);
    closed->retire();
    if (pipe_observer* const observer = observer_of(*closed)) observer->on_pipe_closed(pipe);
}

pipe_observer* server_pipe_manager::observer_of(const server_pipe& pipe) const {
    // Without a first observer, the origin's pipes go to the sub-task's too. The result may be
    // null.
    return observer_ && pipe.resource().is_origin() ? observer_ : sub_task_;
}

std::vector<com_ptr<server_pipe>> server_pipe_manager::pipes_of(const server_resource& resource) const {
    std::vector<com_ptr<server_pipe>> found;
    for (const com_ptr<server_pipe>& pipe : pipes_)
        if (&pipe->resource() == &resource) found.push_back(pipe);
    return found;
}

} // namespace ferrant
