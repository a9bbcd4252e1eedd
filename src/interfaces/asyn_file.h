#pragma once

#include "interfaces/asyn_io_device.h"

// A file on the disk. It is opened with the numbers of platform/file.h. ReadScatter and WriteGather move the
// pages of an IAsynFileScatterOperation.
struct IAsynFile : IAsynIoDevice {
    static constexpr guid iid = "{6B4BA849-DD57-4590-93BD-EF84AE97C193}"_guid;

    virtual HRESULT Open(std::uint32_t path_length, const char* path, std::uint32_t access,
                         std::uint32_t share, std::uint32_t disposition, std::uint32_t flags) = 0;
    virtual HRESULT Flush(IAsynIoOperation* operation) = 0;
    virtual HRESULT SetFileSize(std::uint32_t low, std::uint32_t high) = 0;
    virtual HRESULT GetFileSize(std::uint64_t* size) = 0;
    virtual HRESULT ReadScatter(IAsynIoOperation* operation) = 0;
    virtual HRESULT WriteGather(IAsynIoOperation* operation) = 0;
};
