#pragma once

#include "download/player/silent_dispatcher.h"
#include "download/tasks/correction/correct_error_manager.h"
#include "download/tasks/correction/lying_server.h"

namespace ferrant {

// Hands out ranges at random, but as the real dispatcher may: a block under correction only to pipes that may
// correct it, and apart from what is merely missing. Each resource has a few pipes.
class played_dispatcher final : public silent_dispatcher<> {
public:
    using pipe_factory = std::function<com_ptr<server_pipe>(IResource&)>; // empty for no pipes

    played_dispatcher(correct_error_manager& corrector, data_file_manager& files, pipe_factory make_pipe,
                      std::mt19937_64& random)
        : corrector_(corrector), files_(files), make_pipe_(std::move(make_pipe)), random_(random) {}

    // Gives work to the idle pipes, as the real one does on its timer.
    void dispatch();
    void remove_all();

    HRESULT AddResource(IResource* resource) override;
    HRESULT AddResources(std::uint32_t count, IResource* const* resources) override;
    HRESULT AbandonResource(IResource* resource) override;
    HRESULT RemoveResource(IResource* resource) override;
    HRESULT GetResources(IResourcesSetter* setter) override;
    HRESULT DispatchRanges(std::uint32_t count, const range* ranges) override;

private:
    struct source {
        com_ptr<IResource> resource;
        std::vector<com_ptr<server_pipe>> pipes;
    };

    std::uint64_t below(std::uint64_t limit) { return random_() % limit; }
    void assign(server_pipe& pipe);
    range choose_range(server_pipe& pipe);
    range_queue assigned_ranges(const server_resource* resource) const;

    correct_error_manager& corrector_;
    data_file_manager& files_;
    const pipe_factory make_pipe_;
    std::mt19937_64& random_;
    std::vector<source> sources_;
};

} // namespace ferrant
