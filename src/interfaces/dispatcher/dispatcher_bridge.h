#pragma once

#include "interfaces/dispatcher/data_pipe.h"
#include "interfaces/dispatcher/resources_setter.h"

// The range dispatcher of one task. It opens pipes on the resources that it is given and assigns them the
// missing ranges. Call it, and release it, on the frame thread.
struct IDispatcherBridge : IUnknown {
    static constexpr guid iid = "{C4A7AED6-5CB2-40D9-839C-FB2A67EFCC61}"_guid;

    // Both open pipes at once, also for a resource that is known already.
    virtual HRESULT AddResource(IResource* resource) = 0;
    virtual HRESULT AddResources(std::uint32_t count, IResource* const* resources) = 0;
    // Makes the resource failed, and removes it.
    virtual HRESULT AbandonResource(IResource* resource) = 0;
    // Closes the resource's pipes and forgets it.
    virtual HRESULT RemoveResource(IResource* resource) = 0;
    virtual HRESULT AbandonOtherResources(IResource* kept) = 0;
    virtual HRESULT KeepOnlyResource(IResource* kept) = 0;
    // Returns S_OK for yes and S_FALSE for no.
    virtual HRESULT NeedMoreResources() = 0;
    // A count of 0 retries for ever.
    virtual HRESULT SetOriginRetry(std::int32_t count, std::int32_t wait_seconds) = 0;
    virtual HRESULT SetOriginThreadCount(std::int32_t count) = 0;
    // Mode 0 is high speed and 1 play while downloading. Without `enable` the mode is 0, and no byte is
    // fetched twice to save time.
    virtual HRESULT SetDispatchMode(std::int32_t mode, std::int32_t enable) = 0;
    // Adopts a pipe that a known resource has made by itself.
    virtual HRESULT AddPipe(IDataPipe* pipe) = 0;
    virtual HRESULT AddConnectedPipe(IDataPipe* pipe) = 0;
    // Forgets the pipe and has its resource close it.
    virtual HRESULT RemovePipe(IDataPipe* pipe) = 0;
    // Only forgets it.
    virtual HRESULT DetachPipe(IDataPipe* pipe) = 0;
    // Stores 0 and fails until the speed has been measured.
    virtual HRESULT GetDownloadSpeed(std::int32_t* bytes_per_second) = 0;
    virtual HRESULT GetResourceCount(std::uint32_t* count) = 0;
    virtual HRESULT GetResources(IResourcesSetter* setter) = 0;
    virtual HRESULT GetPipeCount(std::uint32_t* count) = 0;
    virtual HRESULT GetPipes(IDataPipesSetter* setter) = 0;
    virtual HRESULT GetResourcePipeCount(IResource* resource, std::uint32_t* count) = 0;
    // This flag and the value of SetOptionValue are kept, and decide nothing.
    virtual HRESULT SetOptionFlag(std::int32_t is_pre_download) = 0;
    // Sets the block size to which assignments are aligned.
    virtual HRESULT SetDispatchParam(std::uint32_t block_size) = 0;
    // Sets how much the task may expect of peers: above 50, it is dispatched for many sources that have only
    // parts of the file. 255 is not set.
    virtual HRESULT SetTaskLinkRank(std::uint8_t rank) = 0;
    // Runs a dispatch pass in which every pipe that is fetching any of the ranges counts as idle.
    virtual HRESULT DispatchRanges(std::uint32_t count, const plugin_support::range* ranges) = 0;
    virtual HRESULT SetOptionValue(std::int32_t value) = 0;
};
