/*
 * Turns the COM calls of clients into operations on the cache. Most of the work runs inside
 * with_cache, which refuses calls after shut_down, turns a lack of memory into an error code and
 * checks the cache's limits after success. The pin, hook and size methods pass through
 * with_open_unit first, which also refuses other threads and units that are not open. Calls may
 * nest, for example when a new data input opens its own unit.
 */
#include "download/cache/file_io_system_imp.h"

#include "download/cache/data_input_imp.h"
#include "platform/threads/wait.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/ranges/list_setters.h"

namespace brundle {
namespace {

// An empty array gives an empty queue, so a unit can get a file in which nothing is valid yet.
range_queue to_range_queue(tagRANGE_ARRAY array) {
    range_queue ranges;
    for (const range& piece : std::span(array.items, array.count)) ranges.add_range(piece);
    return ranges;
}

} // namespace

com_ptr<IAsynFile> create_frame_file() {
    com_ptr<IAsynFile> file;
    plugin_support::module_frame->CreateFile(file.out());
    return file;
}

// The constructing thread becomes the owner, and the cache must be used from that thread only.
CFileIoSystemImp::CFileIoSystemImp(file_factory files)
    : owner_thread_(platform::current_thread_id()), cache_(std::in_place, std::move(files)) {}

// The cast picks the base interface, which has an id of its own. Other ids give null.
void* CFileIoSystemImp::find_other_interface(const guid& id) {
    return id == IFileIoSystem::iid ? static_cast<IFileIoSystem*>(this) : nullptr;
}

bool CFileIoSystemImp::is_owner_thread() const {
    return platform::current_thread_id() == owner_thread_;
}

template <class Action>
HRESULT CFileIoSystemImp::with_cache(Action action) {
    // After shut_down there is no cache left, and a client that still holds the service gets this
    // error.
    if (!cache_) return E_UNEXPECTED;
    debug_assert(is_owner_thread());
    const HRESULT result = platform::catch_bad_alloc(action);
    // After a failure the limits are not checked, because the action may have stopped halfway.
    if (succeeded(result)) cache_->check_limits();
    return result;
}

template <class Action>
HRESULT CFileIoSystemImp::with_open_unit(unit_id unit, Action action) {
    // The thread is tested first, since the table of units may be looked at only on the owner
    // thread.
    if (!is_owner_thread()) return E_FAIL;
    return cache_ && cache_->units().in_use(unit) ? with_cache(action) : E_UNEXPECTED;
}

HRESULT CFileIoSystemImp::OpenUnit(IFileIoSystemEvents* sink, std::uint64_t file_size, tagSTRING path,
                                   tagRANGE_ARRAY valid, std::int32_t keep_open, std::int32_t read_only,
                                   std::uint32_t* unit) {
    const HRESULT opened = OpenEmptyUnit(sink, file_size, unit);
    // OpenEmptyUnit refuses a null unit pointer, so the number can be read here once it has
    // succeeded.
    return failed(opened) ? opened : SetUnitFile(*unit, path, valid, keep_open, read_only);
}

HRESULT CFileIoSystemImp::OpenEmptyUnit(IFileIoSystemEvents* sink, std::uint64_t file_size,
                                        std::uint32_t* unit) {
    if (!sink || !unit) return E_INVALIDARG;
    return with_cache([&] { *unit = cache_->units().open(sink, file_size).id(); });
}

HRESULT CFileIoSystemImp::SetUnitFile(std::uint32_t unit, tagSTRING path, tagRANGE_ARRAY valid,
                                      std::int32_t keep_open, std::int32_t read_only) {
    return with_cache([&] {
        // The path is copied, so the caller's string need not outlast the call.
        cache_->attach_file(unit, {std::string(path.view()), keep_open != 0, read_only != 0},
                            to_range_queue(valid));
    });
}

HRESULT CFileIoSystemImp::DetachUnitFile(std::uint32_t unit) {
    // Goes straight to the unit: detaching only blocks dirty pages, and so gives the flush rule
    // nothing new to write.
    return with_cache([&] { cache_->units()[unit].detach_file(); });
}

HRESULT CFileIoSystemImp::CloseUnits(std::uint32_t count, const std::uint32_t* units) {
    return with_cache([&] {
        for (const unit_id unit : std::span(units, count)) cache_->close(unit);
    });
}

HRESULT CFileIoSystemImp::FlushUnits(std::uint32_t count, const std::uint32_t* units) {
    return with_cache([&] { cache_->force_flush({units, count}); });
}

HRESULT CFileIoSystemImp::WriteData(std::uint32_t unit, const void* data, std::uint64_t position,
                                    std::uint64_t length) {
    return with_cache([&] { cache_->write(unit, static_cast<const char*>(data), {position, length}); });
}

HRESULT CFileIoSystemImp::DiscardRanges(std::uint32_t unit, tagRANGE_ARRAY ranges) {
    return with_cache([&] { cache_->discard(unit, to_range_queue(ranges)); });
}

HRESULT CFileIoSystemImp::GetUnitRanges(std::uint32_t unit, IRangesSetter* setter) {
    return with_cache([&] {
        const tagRANGE_ARRAY valid = range_queue_to_array(cache_->units()[unit].valid_ranges());
        // The setter's own result is returned, so a refusal by it reaches the caller.
        return setter->SetRanges(valid.count, valid.items);
    });
}

HRESULT CFileIoSystemImp::ReadData(std::uint32_t unit, void* buffer, std::uint64_t position,
                                   std::uint64_t length, std::int32_t speed, std::uint64_t* result) {
    *result = not_valid;
    // The result was set to not_valid beforehand, so a call that fails leaves that value and not a
    // byte count.
    return with_cache(
        [&] { *result = cache_->read(unit, static_cast<char*>(buffer), {position, length}, speed); });
}

HRESULT CFileIoSystemImp::PreRead(std::uint32_t unit, std::uint64_t position, std::uint64_t length) {
    return with_cache([&] { cache_->pre_read(unit, {position, length}); });
}

HRESULT CFileIoSystemImp::ReadDataNow(std::uint32_t unit, void* buffer, std::uint64_t position,
                                      std::uint64_t length, std::uint64_t* result) {
    *result = not_valid;
    return with_cache(
        [&] { *result = cache_->read_now(unit, static_cast<char*>(buffer), {position, length}); });
}

HRESULT CFileIoSystemImp::SetBufferSize(std::uint32_t bytes) {
    return with_cache([&] { cache_->set_buffer_size(bytes); });
}

HRESULT CFileIoSystemImp::SetFlushThreshold(std::uint32_t bytes) {
    return with_cache([&] { cache_->set_flush_threshold(bytes); });
}

HRESULT CFileIoSystemImp::AdviseSpaceWaiter(IDataOutputEvents* waiter) {
    return with_cache([&] { cache_->waiters().add(waiter); });
}

HRESULT CFileIoSystemImp::UnadviseSpaceWaiter(IDataOutputEvents* waiter) {
    return with_cache([&] { cache_->waiters().remove(waiter); });
}

HRESULT CFileIoSystemImp::CreateDataInput(tagSTRING path, IDataInput** input) {
    if (!is_owner_thread()) return E_FAIL;
    // The constructor opens a unit through this same service, so with_cache is entered again
    // inside this call. The detached reference belongs to the caller.
    return with_cache([&] { *input = platform::make_object<CDataInputIMP>(this, path.view()).detach(); });
}

// Needs no cache, so the answer is the same after shut_down.
HRESULT CFileIoSystemImp::CheckOwnerThread(std::intptr_t, std::intptr_t, std::intptr_t) {
    return is_owner_thread() ? S_OK : E_FAIL;
}

HRESULT CFileIoSystemImp::PinUnit(std::uint32_t unit) {
    return with_open_unit(unit, [&] { cache_->units()[unit].set_pinned(true); });
}

HRESULT CFileIoSystemImp::UnpinUnit(std::uint32_t unit) {
    return with_open_unit(unit, [&] { cache_->units()[unit].set_pinned(false); });
}

HRESULT CFileIoSystemImp::SetUnitHook(std::uint32_t unit, IFileIoHook* hook) {
    return with_open_unit(unit, [&] { cache_->units()[unit].set_hook(hook); });
}

HRESULT CFileIoSystemImp::SetUnitSize(std::uint32_t unit, std::uint64_t file_size) {
    // Goes through the cache and not straight to the unit, because bytes beyond the new size must
    // be discarded too.
    return with_open_unit(unit, [&] { cache_->set_size(unit, file_size); });
}

} // namespace brundle
