/*
 * Keeps only the ranges that a download has written, not their bytes, so that a file far larger
 * than the disk can be downloaded. Writes gather until CanAcceptData finds 8 MiB of them, and a
 * flush then hands the batch to the sink that OpenUnit has set. OpenUnit therefore comes before
 * any flush, and the user of the class sets on_write before the first write. There is one unit,
 * number 0.
 */
#pragma once

#include "interfaces/cache/file_io_system.h"
#include "interfaces/cache/file_io_system_events.h"
#include "plugin_support/com/unknown_base.h"
#include "plugin_support/ranges/list_setters.h"

#include <functional>

// Stands in for the disk cache of one download, and stores nothing. It confirms writes in batches as large as
// the real one's flushes, and a read leaves its buffer as it is.
class forgetful_cache final
    : public plugin_support::counted<plugin_support::CUnknownMultiThread, IFileIoSystem> {
public:
    forgetful_cache() : counted("forgetful_cache") {}

    std::function<void(std::uint64_t end)> on_write; // called with the end of every range written

    HRESULT OpenUnit(IFileIoSystemEvents* sink, std::uint64_t, tagSTRING, tagRANGE_ARRAY, std::int32_t,
                     std::int32_t, std::uint32_t* unit) override {
        // No reference is taken, so the caller keeps the sink alive until the last flush.
        sink_ = sink;
        *unit = 0;
        return S_OK;
    }
    HRESULT CloseUnit(std::uint32_t) override { return S_OK; }
    HRESULT WriteData(std::uint32_t, const void*, std::uint64_t position, std::uint64_t length) override {
        unconfirmed_.add_range({position, length});
        // An empty std::function throws when called, so on_write needs a target even if nobody
        // listens.
        on_write(position + length);
        return S_OK;
    }
    // Every pipe asks before it writes, and unlike WriteData this may call the sink.
    std::int32_t CanAcceptData() override {
        // With pieces of 64 KiB, 128 writes fill a batch, and the question before the 129th
        // confirms it. A smaller rest waits for a call of FlushUnit from outside.
        if (unconfirmed_.total_length() >= batch_size) FlushUnit(0);
        // Never refuses, so no writer has to wait for space and AdviseSpaceWaiter can stay
        // unimplemented.
        return 1;
    }
    HRESULT FlushUnit(std::uint32_t unit) override {
        // The ranges are taken out before the sink is called. If the sink writes from inside
        // OnFlushed, the new ranges join the next batch and are neither lost nor reported twice.
        const plugin_support::range_queue batch = std::exchange(unconfirmed_, {});
        const io_unit_ranges entry{unit, plugin_support::range_queue_to_array(batch)};
        return sink_->OnFlushed(1, &entry);
    }
    // Reports the full length as read, so that the caller sees no short read.
    HRESULT ReadDataNow(std::uint32_t, void*, std::uint64_t, std::uint64_t length,
                        std::uint64_t* result) override {
        *result = length;
        return S_OK;
    }
    HRESULT UnadviseSpaceWaiter(IDataOutputEvents*) override { return S_OK; }

    // A continued download of a known size calls none of these.
    HRESULT OpenEmptyUnit(IFileIoSystemEvents*, std::uint64_t, std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT SetUnitFile(std::uint32_t, tagSTRING, tagRANGE_ARRAY, std::int32_t, std::int32_t) override {
        return E_NOTIMPL;
    }
    HRESULT DetachUnitFile(std::uint32_t) override { return E_NOTIMPL; }
    HRESULT CloseUnits(std::uint32_t, const std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT FlushUnits(std::uint32_t, const std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT DiscardRanges(std::uint32_t, tagRANGE_ARRAY) override { return E_NOTIMPL; }
    HRESULT GetUnitRanges(std::uint32_t, IRangesSetter*) override { return E_NOTIMPL; }
    HRESULT ReadData(std::uint32_t, void*, std::uint64_t, std::uint64_t, std::int32_t,
                     std::uint64_t*) override {
        return E_NOTIMPL;
    }
    HRESULT PreRead(std::uint32_t, std::uint64_t, std::uint64_t) override { return E_NOTIMPL; }
    HRESULT SetBufferSize(std::uint32_t) override { return E_NOTIMPL; }
    HRESULT SetFlushThreshold(std::uint32_t) override { return E_NOTIMPL; }
    HRESULT AdviseSpaceWaiter(IDataOutputEvents*) override { return E_NOTIMPL; }
    HRESULT CreateDataInput(tagSTRING, IDataInput**) override { return E_NOTIMPL; }
    HRESULT CheckOwnerThread(std::intptr_t, std::intptr_t, std::intptr_t) override { return E_NOTIMPL; }
    HRESULT PinUnit(std::uint32_t) override { return E_NOTIMPL; }
    HRESULT UnpinUnit(std::uint32_t) override { return E_NOTIMPL; }
    HRESULT SetUnitHook(std::uint32_t, IFileIoHook*) override { return E_NOTIMPL; }
    HRESULT SetUnitSize(std::uint32_t, std::uint64_t) override { return E_NOTIMPL; }

private:
    static constexpr std::uint64_t batch_size = 8 << 20;

    IFileIoSystemEvents* sink_ = nullptr;
    plugin_support::range_queue unconfirmed_;
};
