/*
 * Presents one existing file as a data input, using a read-only unit that is opened on
 * construction and closed on destruction. A read either copies bytes at once or is answered later,
 * when the cache reports ranges and notify hands each of them to the registered sinks. Positions
 * need no translation, since the unit covers the file from its first byte.
 */
#include "download/cache/data_input_imp.h"

#include "interfaces/cache/data_input_events.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/files/files.h"

namespace brundle {

using plugin_support::range;

CDataInputIMP::CDataInputIMP(IFileIoSystem* cache, std::string_view path)
    : cache_(cache), path_(path),
      file_size_(std::max<std::int64_t>(plugin_support::get_file_size_by_name(path), 0)),
      unit_(cache_.start_operation(this, file_size_, path, range(0, file_size_), /*keep_open=*/false,
                                   /*read_only=*/true)) {
    // The destructor does not run after this throw, so CloseUnit is not called for a unit that was
    // never opened.
    if (unit_ == plugin_support::file_io_system::none) throw std::bad_alloc();
}

CDataInputIMP::~CDataInputIMP() {
    cache_->CloseUnit(unit_);
}

HRESULT CDataInputIMP::Advise(IDataInputEvents* sink) {
    return platform::catch_bad_alloc([&] { sinks_.insert(sink); });
}

HRESULT CDataInputIMP::Unadvise(IDataInputEvents* sink) {
    sinks_.erase(sink);
    return S_OK;
}

HRESULT CDataInputIMP::Read(std::uint64_t position, void* buffer, std::uint32_t length, std::int32_t speed,
                            std::uint32_t* bytes) {
    std::uint64_t copied = IFileIoSystem::not_valid;
    const HRESULT result = cache_->ReadData(unit_, buffer, position, length, speed, &copied);
    *bytes = static_cast<std::uint32_t>(copied);
    if (failed(result)) return result;
    // S_OK with 0 bytes means that a notice will follow. With S_FALSE the value in *bytes has no
    // meaning.
    return copied == IFileIoSystem::not_valid ? S_FALSE : S_OK;
}

HRESULT CDataInputIMP::PreRead(std::uint64_t position, std::uint64_t length) {
    return cache_->PreRead(unit_, position, length);
}

HRESULT CDataInputIMP::GetPath(IStringSetter* path) {
    return plugin_support::return_string(path_, path);
}

HRESULT CDataInputIMP::OnReadCompleted(std::uint32_t count, const io_unit_ranges* entries) {
    return notify(IDataInputEvents::readable, {entries, count});
}

HRESULT CDataInputIMP::OnReadFailed(std::uint32_t count, const io_unit_ranges* entries, std::uint32_t error) {
    return notify(static_cast<std::int32_t>(error), {entries, count});
}

HRESULT CDataInputIMP::OnUnitError(std::uint32_t unit, std::uint32_t error) {
    // A unit error names no ranges, so the sinks get it as a failure of the whole file.
    const range whole_file(0, file_size_);
    const io_unit_ranges entry{unit, {1, &whole_file}};
    return OnReadFailed(1, &entry, error);
}

// A sink may remove any sink, and release this object.
HRESULT CDataInputIMP::notify(std::int32_t code, std::span<const io_unit_ranges> entries) {
    const com_ptr<IDataInput> keep_alive(this);
    return platform::catch_bad_alloc([&] {
        // Each range goes to a fresh copy of the set, so sinks may come and go during the calls.
        // The check in the loop skips a sink that an earlier one has just removed.
        for (const io_unit_ranges& entry : entries)
            for (const range& piece : std::span(entry.ranges.items, entry.ranges.count))
                for (IDataInputEvents* const sink : std::set(sinks_))
                    if (sinks_.contains(sink)) sink->OnRangeResult(code, piece.pos(), piece.length());
    });
}

} // namespace brundle
