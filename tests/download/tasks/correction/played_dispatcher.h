#pragma once

#include "download/tasks/correction/correct_error_manager.h"
#include "download/tasks/correction/lying_server.h"

namespace ferrant {

// Hands out ranges at random, but as the real dispatcher may: a block under correction only to pipes that may
// correct it, and apart from what is merely missing. Each resource has a few pipes.
class played_dispatcher final : public platform::com_object<IDispatcherBridge> {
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
    HRESULT RemovePipe(IDataPipe*) override { return S_OK; }

    HRESULT AbandonOtherResources(IResource*) override { return E_NOTIMPL; }
    HRESULT KeepOnlyResource(IResource*) override { return E_NOTIMPL; }
    HRESULT NeedMoreResources() override { return E_NOTIMPL; }
    HRESULT SetOriginRetry(std::int32_t, std::int32_t) override { return E_NOTIMPL; }
    HRESULT SetOriginThreadCount(std::int32_t) override { return E_NOTIMPL; }
    HRESULT SetDispatchMode(std::int32_t, std::int32_t) override { return E_NOTIMPL; }
    HRESULT AddPipe(IDataPipe*) override { return E_NOTIMPL; }
    HRESULT AddConnectedPipe(IDataPipe*) override { return E_NOTIMPL; }
    HRESULT DetachPipe(IDataPipe*) override { return E_NOTIMPL; }
    HRESULT GetDownloadSpeed(std::int32_t*) override { return E_NOTIMPL; }
    HRESULT GetResourceCount(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetPipeCount(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetPipes(IDataPipesSetter*) override { return E_NOTIMPL; }
    HRESULT GetResourcePipeCount(IResource*, std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT SetOptionFlag(std::int32_t) override { return E_NOTIMPL; }
    HRESULT SetDispatchParam(std::uint32_t) override { return E_NOTIMPL; }
    HRESULT SetTaskLinkRank(std::uint8_t) override { return E_NOTIMPL; }
    HRESULT SetOptionValue(std::int32_t) override { return E_NOTIMPL; }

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
