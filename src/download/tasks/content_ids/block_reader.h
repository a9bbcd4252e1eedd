// How the BCID calculator reads a data file back through the disk cache.
#pragma once

#include "download/tasks/range_types.h"

#include <cstdint>

namespace ferrant {

// Reads from the disk cache's unit of a data file. data_io_transfer implements it.
class block_reader {
public:
    static constexpr std::uint32_t not_valid = 0xFFFFFFFF;

    // Copies as much of the start of the range as is cached, and returns the number of bytes. Returns 0 if
    // the start must first be read from the disk: a notice follows. Returns not_valid if the file lacks the
    // range.
    virtual std::uint32_t read_now(void* buffer, range wanted) = 0;

protected:
    ~block_reader() = default;
};

// Receives the disk cache's notices about the reads of one unit.
class file_io_read_complete_callback {
public:
    virtual void on_data_readable(const range_queue& ranges) = 0;
    virtual void on_read_failed(const range_queue& ranges, std::uint32_t error) = 0;
    virtual void on_unit_error(std::uint32_t error) = 0;

protected:
    ~file_io_read_complete_callback() = default;
};

} // namespace ferrant
