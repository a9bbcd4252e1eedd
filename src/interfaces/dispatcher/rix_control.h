#pragma once

#include "interfaces/com/unknown.h"

struct bt_seed_file {
    std::uint64_t length;
};

// The files of a BT task, which follow each other in the task's data.
struct bt_seed_info {
    std::uint32_t file_count;
    const bt_seed_file* files;
};

// What the controller of play-while-downloading tasks may tell a task's dispatcher. Call it on the frame
// thread.
struct IRixControl : IUnknown {
    static constexpr guid iid = "{0303273D-501F-4255-A873-E9263BCC5B8C}"_guid;

    // Says which byte of the file is being played.
    virtual HRESULT ProgressiveCommand(std::uint64_t play_position) = 0;
    virtual HRESULT SetControlValue(std::int32_t value) = 0;
    // Writes the figures of the task's range dispatcher, if it keeps any, to the statistics data.
    virtual HRESULT ReportStatistics() = 0;
    // Each is for BT tasks only. The seed's files are set once.
    virtual HRESULT SetBtSeedInfo(const bt_seed_info* seed, std::int32_t value) = 0;
    // Names the files to fetch in play mode, in their order. Until then, these are all files.
    virtual HRESULT SetBtFilePriorities(std::uint32_t count, const std::uint32_t* files) = 0;
};

// A second IID for the same methods.
struct IRixControl2 : IRixControl {
    static constexpr guid iid = "{E14F8A10-8A22-4B71-8CDE-9EA19FE89249}"_guid;
};
