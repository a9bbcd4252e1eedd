#include "framework/files/asyn_file.h"

namespace framework {
namespace {

std::uint64_t join_words(std::uint32_t low, std::uint32_t high) {
    return std::uint64_t{high} << 32 | low;
}

} // namespace

HRESULT CAsynFile::Open(std::uint32_t path_length, const char* path, std::uint32_t access,
                        std::uint32_t share, std::uint32_t disposition, std::uint32_t flags) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (path_length == 0 || !path) return E_INVALIDARG;
    if (is_open()) return E_UNEXPECTED;
    return platform::catch_bad_alloc([&] {
        if (!file_.open({path, path_length}, {access, share, disposition, flags})) return E_FAIL;
        set_open(file_);
        return S_OK;
    });
}

HRESULT CAsynFile::Flush(IAsynIoOperation* operation) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!is_open()) return E_UNEXPECTED;
    CAsynIoOperation* const started = CAsynIoOperation::from(operation);
    if (!started || started->is_busy()) return E_INVALIDARG;
    start_request(*started, [&](asyn_io_operation& record) { return file_.flush(record); });
    return S_OK;
}

HRESULT CAsynFile::SetFileSize(std::uint32_t low, std::uint32_t high) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    const std::uint64_t size = join_words(low, high);
    if (size == 0) return E_INVALIDARG;
    if (!is_open()) return E_UNEXPECTED;
    return file_.set_length(size) ? S_OK : E_FAIL;
}

HRESULT CAsynFile::GetFileSize(std::uint64_t* size) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!size) return E_INVALIDARG;
    if (!is_open()) return E_UNEXPECTED;
    const std::optional<std::uint64_t> length = file_.length();
    *size = length.value_or(0);
    return length ? S_OK : E_FAIL;
}

HRESULT CAsynFile::ReadScatter(IAsynIoOperation* operation) {
    return start_page_transfer(operation, &asyn_file_device::read_scatter);
}

HRESULT CAsynFile::WriteGather(IAsynIoOperation* operation) {
    return start_page_transfer(operation, &asyn_file_device::write_gather);
}

HRESULT CAsynFile::start_page_transfer(IAsynIoOperation* operation, page_transfer transfer) {
    if (!in_frame_thread()) return E_ACCESSDENIED;
    if (!is_open()) return E_UNEXPECTED;
    CAsynIoOperation* const started = CAsynIoOperation::from(operation);
    if (!started || started->is_busy() || !started->has_segments()) return E_INVALIDARG;
    start_request(*started, [&](asyn_io_operation& record) {
        return (file_.*transfer)(record, started->remaining_segments());
    });
    return S_OK;
}

HRESULT create_with_size(singleton_instance& engine, request_type type, IAsynIoOperation* operation,
                         std::uint32_t size_low, std::uint32_t size_high, std::uint32_t path_length,
                         const char* path) {
    if (!engine.io_manager.in_frame_thread()) return E_ACCESSDENIED;
    const std::uint64_t size = join_words(size_low, size_high);
    CAsynIoOperation* const started = CAsynIoOperation::from(operation);
    if (size == 0 || path_length == 0 || !path || !started || started->is_busy()) return E_INVALIDARG;
    return platform::catch_bad_alloc([&] {
        file_request request{.record = &started->record(), .size = size, .path = {path, path_length}};
        start_request(*started, [&](asyn_io_operation&) {
            return engine.file_helper.queue_request(type, platform::handle::none, std::move(request));
        });
    });
}

} // namespace framework
