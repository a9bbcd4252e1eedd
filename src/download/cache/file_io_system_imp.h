/*
 * Declares the COM service that clients talk to, and hides the disk cache behind it. Interface
 * methods other than CanAcceptData report success or failure as an HRESULT and give their results
 * through out parameters or setters. The cache sits in an optional, so that shut_down can end it
 * while references to the service remain.
 */
#pragma once

#include "download/cache/disk_cache.h"
#include "interfaces/cache/file_io_system.h"
#include "platform/com/com_object.h"

namespace brundle {

// Creates a file device of the frame. Returns null if the frame refuses.
com_ptr<IAsynFile> create_frame_file();

// The service: the COM interface of a disk_cache. Clients may keep a reference beyond the plug-in's Unload;
// the cache is gone then, and every method fails.
class CFileIoSystemImp final : public platform::com_object<IFileIoSystem2> {
public:
    // The factory is handed down to the units for creating their files; by default these come from
    // the frame.
    explicit CFileIoSystemImp(file_factory files = create_frame_file);

    // Closes all files and frees all pages. No sink is called.
    void shut_down() { cache_.reset(); }

    HRESULT OpenUnit(IFileIoSystemEvents* sink, std::uint64_t file_size, tagSTRING path, tagRANGE_ARRAY valid,
                     std::int32_t keep_open, std::int32_t read_only, std::uint32_t* unit) override;
    HRESULT OpenEmptyUnit(IFileIoSystemEvents* sink, std::uint64_t file_size, std::uint32_t* unit) override;
    HRESULT SetUnitFile(std::uint32_t unit, tagSTRING path, tagRANGE_ARRAY valid, std::int32_t keep_open,
                        std::int32_t read_only) override;
    HRESULT DetachUnitFile(std::uint32_t unit) override;
    // The address of the parameter serves as an array of one unit.
    HRESULT CloseUnit(std::uint32_t unit) override { return CloseUnits(1, &unit); }
    HRESULT CloseUnits(std::uint32_t count, const std::uint32_t* units) override;
    HRESULT FlushUnit(std::uint32_t unit) override { return FlushUnits(1, &unit); }
    HRESULT FlushUnits(std::uint32_t count, const std::uint32_t* units) override;
    HRESULT WriteData(std::uint32_t unit, const void* data, std::uint64_t position,
                      std::uint64_t length) override;
    // Gives 0 after shut_down, so a writer then sees a cache that stays full.
    std::int32_t CanAcceptData() override { return cache_ && cache_->can_accept_data(); }
    HRESULT DiscardRanges(std::uint32_t unit, tagRANGE_ARRAY ranges) override;
    HRESULT GetUnitRanges(std::uint32_t unit, IRangesSetter* setter) override;
    // The result is not_valid if the call fails, and 0 if the data will be announced by a later
    // notice.
    HRESULT ReadData(std::uint32_t unit, void* buffer, std::uint64_t position, std::uint64_t length,
                     std::int32_t speed, std::uint64_t* result) override;
    HRESULT PreRead(std::uint32_t unit, std::uint64_t position, std::uint64_t length) override;
    HRESULT ReadDataNow(std::uint32_t unit, void* buffer, std::uint64_t position, std::uint64_t length,
                        std::uint64_t* result) override;
    HRESULT SetBufferSize(std::uint32_t bytes) override;
    HRESULT SetFlushThreshold(std::uint32_t bytes) override;
    HRESULT AdviseSpaceWaiter(IDataOutputEvents* waiter) override;
    HRESULT UnadviseSpaceWaiter(IDataOutputEvents* waiter) override;
    HRESULT CreateDataInput(tagSTRING path, IDataInput** input) override;
    HRESULT CheckOwnerThread(std::intptr_t, std::intptr_t, std::intptr_t) override;
    HRESULT PinUnit(std::uint32_t unit) override;
    HRESULT UnpinUnit(std::uint32_t unit) override;
    HRESULT SetUnitHook(std::uint32_t unit, IFileIoHook* hook) override;
    HRESULT SetUnitSize(std::uint32_t unit, std::uint64_t file_size) override;

private:
    void* find_other_interface(const guid& id) override;
    bool is_owner_thread() const;
    // Runs the action on the cache. It checks no unit number: that is left to the caller or to
    // with_open_unit.
    template <class Action>
    HRESULT with_cache(Action action);
    // Both templates are defined in the source file, so only code there can use them.
    template <class Action>
    HRESULT with_open_unit(unit_id unit, Action action);

    const std::uint32_t owner_thread_;
    // Empty once shut_down has run, and not filled again.
    std::optional<disk_cache> cache_;
};

} // namespace brundle
