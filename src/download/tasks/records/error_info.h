#pragma once

#include <cstdint>

namespace ferrant {

// Why the files of a task failed. Clients and reports see these numbers.
enum task_error : std::int32_t {
    no_task_error = 0,
    error_progress_file_missing = 10001, // a task cannot be continued without it
    error_cannot_continue = 10002,       // its progress file is damaged, or a file cannot be opened
    error_disk_full = 10003,             // also any failure to finish the data file
    error_cannot_write = 10004,
    error_progress_file_too_new = 10005,
    error_too_large_for_fat32 = 10010,
    error_too_large_for_fat16 = 10011,
    error_cannot_read = 10012, // a block could not be read back for its BCID
};

// How a task ended. Written on the frame thread; it has no lock.
struct error_info {
    static constexpr std::int32_t unclassified = 99; // a failure class that adds nothing to the code
    static constexpr std::int32_t unknown_failure = 9999;

    std::int32_t failure_class = 0; // of the first failure
    std::int32_t result_detail = 0;
    std::int32_t error_code = no_task_error;
    std::uint32_t failed_checks = 0; // from error correction, like the next
    bool tolerated = false;

    // Returns the one number by which a failure is reported. It is never 0.
    constexpr std::int32_t failure_code() const {
        if (error_code != no_task_error) return error_code;
        const std::int32_t code = failure_class == unclassified ? 0 : failure_class * 100 + result_detail;
        return code != 0 ? code : unknown_failure;
    }
};

} // namespace ferrant
