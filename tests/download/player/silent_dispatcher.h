#pragma once

#include "interfaces/dispatcher/dispatcher_bridge.h"
#include "platform/com/com_object.h"

namespace ferrant {

// The base of played dispatchers, which override what a test needs. `More` are interfaces that they add.
template <class... More>
class silent_dispatcher : public platform::com_object<IDispatcherBridge, More...> {
public:
    HRESULT AddResource(IResource*) override { return E_NOTIMPL; }
    HRESULT AddResources(std::uint32_t, IResource* const*) override { return E_NOTIMPL; }
    HRESULT AbandonResource(IResource*) override { return E_NOTIMPL; }
    HRESULT RemoveResource(IResource*) override { return E_NOTIMPL; }
    HRESULT AbandonOtherResources(IResource*) override { return E_NOTIMPL; }
    HRESULT KeepOnlyResource(IResource*) override { return E_NOTIMPL; }
    HRESULT NeedMoreResources() override { return E_NOTIMPL; }
    HRESULT SetOriginRetry(std::int32_t, std::int32_t) override { return E_NOTIMPL; }
    HRESULT SetOriginThreadCount(std::int32_t) override { return E_NOTIMPL; }
    HRESULT SetDispatchMode(std::int32_t, std::int32_t) override { return E_NOTIMPL; }
    HRESULT AddPipe(IDataPipe*) override { return E_NOTIMPL; }
    HRESULT AddConnectedPipe(IDataPipe*) override { return E_NOTIMPL; }
    HRESULT RemovePipe(IDataPipe*) override { return E_NOTIMPL; }
    HRESULT DetachPipe(IDataPipe*) override { return E_NOTIMPL; }
    HRESULT GetDownloadSpeed(std::int32_t*) override { return E_NOTIMPL; }
    HRESULT GetResourceCount(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetResources(IResourcesSetter*) override { return E_NOTIMPL; }
    HRESULT GetPipeCount(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT GetPipes(IDataPipesSetter*) override { return E_NOTIMPL; }
    HRESULT GetResourcePipeCount(IResource*, std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT SetOptionFlag(std::int32_t) override { return E_NOTIMPL; }
    HRESULT SetDispatchParam(std::uint32_t) override { return E_NOTIMPL; }
    HRESULT SetTaskLinkRank(std::uint8_t) override { return E_NOTIMPL; }
    HRESULT DispatchRanges(std::uint32_t, const plugin_support::range*) override { return E_NOTIMPL; }
    HRESULT SetOptionValue(std::int32_t) override { return E_NOTIMPL; }
};

} // namespace ferrant
