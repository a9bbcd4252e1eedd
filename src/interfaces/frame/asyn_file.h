#pragma once

#include "interfaces/frame/asyn_io_device.h"

// An asynchronous file. Every method needs the frame thread. Transfers take their position from the
// operation; any number may be outstanding, and they complete in any order.
//
// A read that reaches the end of the file completes with the bytes before it, and one that starts there fails
// with end_of_file (38). In port-less mode a Read that cannot fill its window fails with 38 and 0 bytes, and
// a ReadScatter at the end completes with 0 bytes.
//
// Close, and the last Release, wait for the transfers that are running and end the requests that have not
// begun with operation_aborted (995). Afterwards no request touches its buffer or its slips. A running Flush
// is not waited for, and completes with its own result.
struct IAsynFile : IAsynIoDevice {
    static constexpr guid iid = "{6B4BA849-DD57-4590-93BD-EF84AE97C193}"_guid;

    // Opens the file with the options of platform/files/file.h. With flag_unbuffered, a write that has
    // completed is on the disk. Returns E_FAIL, with the reason in platform::last_error(), if it cannot.
    virtual HRESULT Open(std::uint32_t path_length, const char* path, std::uint32_t access,
                         std::uint32_t share, std::uint32_t disposition, std::uint32_t flags) = 0;

    // Puts the writes that have completed on the disk; it does not wait for outstanding ones. The operation
    // needs no buffer.
    virtual HRESULT Flush(IAsynIoOperation* operation) = 0;

    // Truncates the file, or grows it and reserves the space, while the caller waits. Returns E_INVALIDARG
    // for a size of 0. Both return E_FAIL, with the reason in platform::last_error(), if the system refuses.
    virtual HRESULT SetFileSize(std::uint32_t low, std::uint32_t high) = 0;
    virtual HRESULT GetFileSize(std::uint64_t* size) = 0;

    // Transfer the slips of an IAsynFileScatterOperation, from its current segment to its last one. The
    // segment array must not change until the request has completed.
    virtual HRESULT ReadScatter(IAsynIoOperation* operation) = 0;
    virtual HRESULT WriteGather(IAsynIoOperation* operation) = 0;
};
