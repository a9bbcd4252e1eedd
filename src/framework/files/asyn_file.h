#pragma once

#include "framework/files/file_device.h"
#include "interfaces/frame/asyn_file.h"

namespace framework {

// A file as clients see it. It is open from a successful Open until Close, and may then be opened again.
class CAsynFile final : public CAsynIoDevice<IAsynFile> {
public:
    explicit CAsynFile(singleton_instance& engine) : CAsynIoDevice(engine), file_(engine) {}

    HRESULT Open(std::uint32_t path_length, const char* path, std::uint32_t access, std::uint32_t share,
                 std::uint32_t disposition, std::uint32_t flags) override;
    HRESULT Flush(IAsynIoOperation* operation) override;
    HRESULT SetFileSize(std::uint32_t low, std::uint32_t high) override;
    HRESULT GetFileSize(std::uint64_t* size) override;
    HRESULT ReadScatter(IAsynIoOperation* operation) override;
    HRESULT WriteGather(IAsynIoOperation* operation) override;

private:
    using page_transfer = bool (asyn_file_device::*)(asyn_io_operation&, std::span<void* const>);

    HRESULT start_page_transfer(IAsynIoOperation* operation, page_transfer transfer);

    asyn_file_device file_;
};

// Has the file helper give a file its size, and completes the operation when it has. The type is create_file
// or resize_file. Returns what IAsynFrame::CreateFileWithSize returns.
HRESULT create_with_size(singleton_instance& engine, request_type type, IAsynIoOperation* operation,
                         std::uint32_t size_low, std::uint32_t size_high, std::uint32_t path_length,
                         const char* path);

} // namespace framework
