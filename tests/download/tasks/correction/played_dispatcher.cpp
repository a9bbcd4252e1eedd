/*
 * Gives random work to the pipes of the sources it has been told of. A source enters with its
 * pipes through AddResource and leaves through RemoveResource, which closes them. In between,
 * dispatch() visits the pipes in shuffled order and has a range chosen for each idle one, first
 * from the blocks under correction, then from what is missing. The choices draw on one generator
 * that the owner passes in, so an added or moved draw changes what a given seed plays.
 */
#include "download/tasks/correction/played_dispatcher.h"

#include "plugin_support/ranges/list_setters.h"

namespace ferrant {

void played_dispatcher::dispatch() {
    // The com_ptrs in this copy keep the pipes alive through the loop, even if a source is removed
    // meanwhile.
    std::vector<com_ptr<server_pipe>> pipes;
    for (const source& each : sources_) pipes.insert(pipes.end(), each.pipes.begin(), each.pipes.end());
    std::ranges::shuffle(pipes, random_);
    for (const com_ptr<server_pipe>& pipe : pipes)
        if (pipe->ranges().ranges().empty()) assign(*pipe);
}

void played_dispatcher::assign(server_pipe& pipe) {
    if (const range chosen = choose_range(pipe); chosen.length() != 0) pipe.SetRanges(1, &chosen);
}

// Returns an empty range if the pipe has nothing to do.
range played_dispatcher::choose_range(server_pipe& pipe) {
    // What all pipes of this server are busy with, so that two of them never take the same block.
    // Pipes of other servers may.
    const range_queue own = assigned_ranges(&pipe.resource());
    range_list blocks = corrector_.get_correcting_ranges();
    std::ranges::shuffle(blocks, random_);
    for (const range& block : blocks) {
        if (own.intersects(block) || !corrector_.may_correct(block, pipe)) continue;
        range_queue rest(block);
        for (const source_ranges& tried : corrector_.get_correct_process_info(block))
            if (tried.url == pipe.resource().text()) rest.subtract(tried.ranges);
        // One time in three it asks only for a beginning: with 70 bytes left, for 1 to 70 of them.
        return below(3) == 0 ? range(rest.span().pos(), 1 + below(rest.span().length())) : rest.span();
    }

    range_queue missing;
    plugin_support::CRangesSetter setter(&missing);
    std::uint64_t size = 0;
    files_.GetUndownloadRanges(&setter, &size);
    if (below(20) != 0) missing.subtract(range_queue(blocks)); // or it reads on through such a block
    // Prefers bytes that no pipe is fetching. If there are none, it doubles work already handed
    // out.
    range_queue free = missing;
    free.subtract(assigned_ranges(nullptr));
    const range_list& choice = free.ranges().empty() ? missing.ranges() : free.ranges();
    if (choice.empty()) return {0, 0};
    const range chosen = choice[below(choice.size())];
    // Half the time this is 0, and it stays below the length, so at least one byte is left. With
    // 100 bytes and 40 skipped, the result has 1 to 60.
    const std::uint64_t skipped = below(2) * below(chosen.length());
    return {chosen.pos() + skipped, 1 + below(chosen.length() - skipped)};
}

// A null resource stands for all sources.
range_queue played_dispatcher::assigned_ranges(const server_resource* resource) const {
    range_queue assigned;
    for (const source& each : sources_)
        for (const com_ptr<server_pipe>& pipe : each.pipes)
            if (!resource || &pipe->resource() == resource) assigned.unite(pipe->ranges());
    return assigned;
}

void played_dispatcher::remove_all() {
    while (!sources_.empty()) RemoveResource(com_ptr(sources_.back().resource).get());
}

HRESULT played_dispatcher::AddResource(IResource* resource) {
    if (resource->IsFailed() == S_OK) return E_FAIL;
    if (std::ranges::count(sources_, com_ptr(resource), &source::resource) != 0) return S_OK;
    source& added = sources_.emplace_back(com_ptr(resource));
    // One to three pipes. Without a factory nothing is drawn.
    for (std::uint64_t count = make_pipe_ ? 1 + below(3) : 0; count > 0; --count)
        added.pipes.push_back(make_pipe_(*resource));
    for (const com_ptr<server_pipe>& pipe : added.pipes) pipe->Open();
    return S_OK;
}

HRESULT played_dispatcher::AddResources(std::uint32_t count, IResource* const* resources) {
    for (std::uint32_t i = 0; i < count; ++i) AddResource(resources[i]);
    return S_OK;
}

HRESULT played_dispatcher::AbandonResource(IResource* resource) {
    resource->Abandon();
    return RemoveResource(resource);
}

HRESULT played_dispatcher::RemoveResource(IResource* resource) {
    const auto found = std::ranges::find(sources_, com_ptr(resource), &source::resource);
    if (found == sources_.end()) return S_FALSE;
    // The source leaves the list before its pipes close, so a call back from Close finds it gone.
    const source removed = std::move(*found);
    sources_.erase(found);
    for (const com_ptr<server_pipe>& pipe : removed.pipes) pipe->Close();
    return S_OK;
}

HRESULT played_dispatcher::GetResources(IResourcesSetter* setter) {
    std::vector<resource_handle> handles;
    for (const source& each : sources_)
        handles.push_back(reinterpret_cast<resource_handle>(each.resource.get()));
    return setter->SetResources(static_cast<std::uint32_t>(handles.size()), handles.data());
}

HRESULT played_dispatcher::DispatchRanges(std::uint32_t count, const range* ranges) {
    const range_queue changed(range_list(ranges, ranges + count));
    // A pipe that overlaps the changed ranges loses its work, which makes it idle for the dispatch
    // below.
    for (const source& each : sources_)
        for (const com_ptr<server_pipe>& pipe : each.pipes)
            if (changed.intersects(pipe->ranges())) pipe->SetRanges(0, nullptr);
    dispatch();
    return S_OK;
}

} // namespace ferrant
