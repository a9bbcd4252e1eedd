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

// What went wrong first: the hundreds of a failure code.
enum failure_class_code : std::int32_t {
    no_failure_class = 0,
    failure_before_data = 3, // the origin has delivered nothing
    failure_after_data = 5,
    failure_doubtful_size = 6, // a source has announced no size, or a small one, in place of the file's
    failure_other_size = 7,
};

// Which sources the task had: the rest of that code.
enum result_detail_code : std::int32_t {
    no_result_detail = 0,
    detail_hub_found_none = 1, // the origin alone, though the hub knows the file
    detail_none_delivered = 2, // of several
    detail_cannot_correct = 3, // a block is wrong, and no source is left for it
    detail_some_delivered = 4,
    detail_no_hub_result = 5, // the origin alone, because the hub has not answered
    detail_origin_only = 6,   // the origin alone, as the caller has asked
};

// How a task ended. Written on the frame thread; it has no lock.
struct error_info {
    static constexpr std::int32_t unclassified = 99; // a failure class that adds nothing to the code
    static constexpr std::int32_t unknown_failure = 9999;

    std::int32_t failure_class = no_failure_class;
    std::int32_t result_detail = no_result_detail;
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
