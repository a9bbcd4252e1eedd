#pragma once

#include "interfaces/dispatcher/ranges_setter.h"

// Ranges of one unit of the disk cache. They are valid only during the call that passes them.
struct io_unit_ranges {
    std::uint32_t unit = 0;
    tagRANGE_ARRAY ranges;
};

// Receives the results of a unit's transfers, on the frame thread. Several units may share a sink.
struct IFileIoSystemEvents : IUnknown {
    static constexpr guid iid = "{9144D621-D892-458C-B339-11B6BD8EF67C}"_guid;

    // The error for a file that cannot be opened, and for a transfer that cannot start or ends too early.
    // Other errors are the platform's.
    static constexpr std::uint32_t transfer_error = 250;

    // Reports ranges that are on the disk now. A list may be empty, and may repeat bytes reported before.
    virtual HRESULT OnFlushed(std::uint32_t count, const io_unit_ranges* entries) = 0;
    // Reports ranges that are worth reading again. They may reach beyond what was asked for and what is
    // valid.
    virtual HRESULT OnReadCompleted(std::uint32_t count, const io_unit_ranges* entries) = 0;
    // Reports ranges that could not be fetched. A later read tries again.
    virtual HRESULT OnReadFailed(std::uint32_t count, const io_unit_ranges* entries, std::uint32_t error) = 0;
    // Reports a failed write, or a failure to read the known bytes of a partly filled page, which cannot be
    // written without them. After a failed write, that flush confirms nothing of the unit. The failed bytes
    // are not written again and stay valid: until they are discarded, reads may return anything for them.
    virtual HRESULT OnUnitError(std::uint32_t unit, std::uint32_t error) = 0;
};
