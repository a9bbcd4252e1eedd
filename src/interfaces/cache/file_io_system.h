#pragma once

#include "interfaces/com/tag_string.h"
#include "interfaces/dispatcher/ranges_setter.h"

struct IDataInput;
struct IDataOutputEvents;
struct IFileIoHook;
struct IFileIoSystemEvents;

// The disk cache. It keeps written data in pages of memory, writes it to the files in batches (flushes) and
// serves reads. Each open file is a unit, identified by an id that is reused after CloseUnit. A unit's valid
// ranges are the bytes whose contents are known, on the disk or in memory. A file size of 0 means unknown.
//
// Call it on the frame thread. Passing the id of a unit that is not open is a failed assertion, unless stated
// otherwise. I/O errors are never returned; they reach the unit's sink later. Sinks and waiters may call any
// method from their callbacks.
struct IFileIoSystem : IUnknown {
    static constexpr guid iid = "{82B08F8B-1ECC-4240-8A33-D2E19E51C135}"_guid;

    // The result of a read whose range is empty or not wholly valid.
    static constexpr std::uint32_t not_valid = 0xFFFFFFFF;
    // The speed of a reader that cannot wait.
    static constexpr std::int32_t urgent = -1;

    // Opens a unit over an existing file that already holds the `valid` ranges. The file is opened at the
    // first transfer; without `keep_open` it is closed whenever none is in progress. The sink is not
    // referenced: it must live until CloseUnit.
    virtual HRESULT OpenUnit(IFileIoSystemEvents* sink, std::uint64_t file_size, tagSTRING path,
                             tagRANGE_ARRAY valid, std::int32_t keep_open, std::int32_t read_only,
                             std::uint32_t* unit) = 0;
    // Opens a unit for a file that does not exist yet. Its data stays in memory until SetUnitFile.
    virtual HRESULT OpenEmptyUnit(IFileIoSystemEvents* sink, std::uint64_t file_size,
                                  std::uint32_t* unit) = 0;
    // Gives the unit a file that holds the `valid` ranges. They are added to the unit's, and the file's bytes
    // replace what is cached of them, flushed or not. May start a flush.
    virtual HRESULT SetUnitFile(std::uint32_t unit, tagSTRING path, tagRANGE_ARRAY valid,
                                std::int32_t keep_open, std::int32_t read_only) = 0;
    // Closes the unit's file, so that it can be renamed, resized or deleted. Cached pages stay. Writes
    // that have not started wait for the next file. Reads in progress fail, unless the unit gets one at once.
    virtual HRESULT DetachUnitFile(std::uint32_t unit) = 0;
    // Closes the unit and its file. Data that was not flushed is dropped, and the sink is not called again.
    virtual HRESULT CloseUnit(std::uint32_t unit) = 0;
    virtual HRESULT CloseUnits(std::uint32_t count, const std::uint32_t* units) = 0;

    // Writes all the unit's unwritten data to its file, partly filled pages too. Pages with a transfer in
    // progress follow when it has completed, so the ranges may come in several OnFlushed calls. When no write
    // can be started now, OnFlushed is called with no ranges before this returns.
    virtual HRESULT FlushUnit(std::uint32_t unit) = 0;
    virtual HRESULT FlushUnits(std::uint32_t count, const std::uint32_t* units) = 0;

    // Copies data into the cache and makes its range valid. Bytes that are valid already keep their contents,
    // and bytes beyond a known file size are ignored. It never refuses data and calls no sink.
    virtual HRESULT WriteData(std::uint32_t unit, const void* data, std::uint64_t position,
                              std::uint64_t length) = 0;
    // Returns 1 (not an HRESULT) while the data that is not on the disk yet fits the buffer size, else 0.
    // After 0, writers stop and wait with AdviseSpaceWaiter.
    virtual std::int32_t CanAcceptData() = 0;
    // Removes the ranges from the valid ones, so that they can be written again. No flush reports them any
    // more, and reads that wait for them are not notified.
    virtual HRESULT DiscardRanges(std::uint32_t unit, tagRANGE_ARRAY ranges) = 0;
    // Passes the valid ranges to the setter.
    virtual HRESULT GetUnitRanges(std::uint32_t unit, IRangesSetter* setter) = 0;

    // Copies as much from the start of the range as is cached. `result` is the number of bytes copied,
    // not_valid, or 0: then the range is fetched, and OnReadCompleted or OnReadFailed follows for its start,
    // never from inside this call. Nothing is fetched for the rest of a partial result. The fetch waits a
    // moment for neighbouring reads: the shorter, the higher the reader's `speed` in bytes per second (0 for
    // unknown, or `urgent`).
    virtual HRESULT ReadData(std::uint32_t unit, void* buffer, std::uint64_t position, std::uint64_t length,
                             std::int32_t speed, std::uint64_t* result) = 0;
    // Fetches the valid parts of the range into the cache after a short wait.
    virtual HRESULT PreRead(std::uint32_t unit, std::uint64_t position, std::uint64_t length) = 0;
    // Reads as ReadData does, but fetches at once.
    virtual HRESULT ReadDataNow(std::uint32_t unit, void* buffer, std::uint64_t position,
                                std::uint64_t length, std::uint64_t* result) = 0;

    // Sets the memory limit, to at least four times the flush threshold.
    virtual HRESULT SetBufferSize(std::uint32_t bytes) = 0;
    // Sets how much unwritten data accumulates before a flush starts automatically.
    virtual HRESULT SetFlushThreshold(std::uint32_t bytes) = 0;

    // Registers a waiter for one call: when the next flush ends, or soon after a close or a discard has freed
    // memory. It is not referenced, and may register again from inside that call.
    virtual HRESULT AdviseSpaceWaiter(IDataOutputEvents* waiter) = 0;
    virtual HRESULT UnadviseSpaceWaiter(IDataOutputEvents* waiter) = 0;

    // The methods from here on return E_FAIL off the frame thread. Those that take a unit return E_UNEXPECTED
    // for one that has been closed.

    // Creates a reader of a whole existing file. A missing file counts as empty.
    virtual HRESULT CreateDataInput(tagSTRING path, IDataInput** input) = 0;
    // Checks the thread and does nothing else. The arguments are not read.
    virtual HRESULT CheckOwnerThread(std::intptr_t, std::intptr_t, std::intptr_t) = 0;
    // Keeps the unit's clean pages in memory until UnpinUnit.
    virtual HRESULT PinUnit(std::uint32_t unit) = 0;
    virtual HRESULT UnpinUnit(std::uint32_t unit) = 0;
    // Sets the unit's hook and holds a reference to it. Null removes it.
    virtual HRESULT SetUnitHook(std::uint32_t unit, IFileIoHook* hook) = 0;
    // Gives the unit a new file size. What lies beyond it is discarded. The file itself is not resized. Pages
    // are always written whole, so the file may end with zeros that its owner cuts off.
    virtual HRESULT SetUnitSize(std::uint32_t unit, std::uint64_t file_size) = 0;
};

// A second IID for the same methods.
struct IFileIoSystem2 : IFileIoSystem {
    static constexpr guid iid = "{C47E67D9-4ADE-46D0-8391-F679B28D3D27}"_guid;
};
