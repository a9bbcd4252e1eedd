#pragma once

#include "interfaces/cache/data_input.h"
#include "interfaces/cache/file_io_system.h"
#include "interfaces/cache/file_io_system_events.h"
#include "platform/com/com_object.h"
#include "plugin_support/host_access/file_io_system.h"

#include <set>
#include <string>

namespace brundle {

// Reads a whole existing file through a read-only unit, which is open for as long as this object lives. Its
// sinks are not referenced.
class CDataInputIMP final : public platform::com_object<IDataInput, IFileIoSystemEvents> {
public:
    CDataInputIMP(IFileIoSystem* cache, std::string_view path);
    ~CDataInputIMP() override;

    HRESULT Advise(IDataInputEvents* sink) override;
    HRESULT Unadvise(IDataInputEvents* sink) override;
    HRESULT IsReady(std::uint32_t* ready) override { return *ready = 1, S_OK; }
    HRESULT GetRanges(IRangesSetter* setter) override { return cache_->GetUnitRanges(unit_, setter); }
    HRESULT GetFileSize(std::uint64_t* size) override { return *size = file_size_, S_OK; }
    HRESULT Read(std::uint64_t position, void* buffer, std::uint32_t length, std::int32_t speed,
                 std::uint32_t* bytes) override;
    HRESULT PreRead(std::uint64_t position, std::uint64_t length) override;
    HRESULT GetPath(IStringSetter* path) override;

private:
    // The unit has this sink to itself, so all entries are its own.
    HRESULT OnFlushed(std::uint32_t, const io_unit_ranges*) override { return S_OK; }
    HRESULT OnReadCompleted(std::uint32_t count, const io_unit_ranges* entries) override;
    HRESULT OnReadFailed(std::uint32_t count, const io_unit_ranges* entries, std::uint32_t error) override;
    HRESULT OnUnitError(std::uint32_t unit, std::uint32_t error) override;

    HRESULT notify(std::int32_t code, std::span<const io_unit_ranges> entries);

    const plugin_support::file_io_system cache_;
    const std::string path_;
    const std::uint64_t file_size_;
    const std::uint32_t unit_;
    std::set<IDataInputEvents*> sinks_;
};

} // namespace brundle
