// The object behind a file handle. Private to the platform layer.
#pragma once

#include "platform/files/file.h"
#include "platform/files/internal/native_place.h"
#include "platform/files/internal/share_table.h"
#include "platform/internal/descriptor.h"
#include "platform/internal/object_table.h"

#include <mutex>
#include <shared_mutex>

namespace platform {

// The file_access bits that allow reading a file's content, and those that allow writing it.
inline constexpr std::uint32_t any_read_access = access_read | access_read_data;
inline constexpr std::uint32_t any_write_access = access_write | access_write_data;

// Returns O_RDONLY, O_WRONLY or O_RDWR.
int access_mode(std::uint32_t access);

// The result of a transfer. `bytes` includes those transferred before an error.
struct transfer_result {
    std::uint32_t error;
    std::size_t bytes;
};

// An open file. Any number of threads may transfer at once. Closing and resizing wait for running transfers,
// but not for flushes; what starts after the close fails with operation_aborted. Methods return error
// codes and do not set last_error().
class file_object final : public object {
public:
    // Takes ownership of the descriptor, unless it fails: with access_denied for anything but a regular file
    // or a permitted folder, or with sharing_violation.
    std::uint32_t open(unique_descriptor&& file, const open_options& how);
    void on_close() override;

    // A plain buffer is a list of one page.
    transfer_result read(std::uint64_t position, const page_list& memory);  // end_of_file at or past the end
    transfer_result write(std::uint64_t position, const page_list& memory); // everything, or an error
    std::uint32_t flush();
    std::uint32_t resize(std::uint64_t size);
    std::uint32_t reserve(std::uint64_t size); // the space that the file needs to grow to this size

    int descriptor() const { return file_.get(); } // open for as long as the object lives
    file_id id() const { return id_; }
    bool has_direct_io() const { return static_cast<bool>(direct_); }

private:
    std::shared_lock<std::shared_mutex> join_transfers();
    std::unique_lock<std::shared_mutex> wait_for_transfers();

    unique_descriptor file_;
    unique_descriptor direct_; // for direct I/O: aligned transfers only, and not on every file system
    file_id id_{};
    share_claim claim_;
    std::uint32_t access_ = 0;
    bool write_through_ = false;
    bool delete_on_close_ = false;
    bool closed_ = false;
    std::mutex turnstile_; // held while waiting for running transfers, so that new ones cannot overtake
    std::shared_mutex transfers_;
};

// Opens or creates the file at a located place. Returns 0 or an error code.
std::uint32_t open_at(const native_place& place, const open_options& how, file_object& opened);

// The result of open_path, which opens by path and retries if the file is deleted, created or replaced
// concurrently. Both members are empty on failure, with the reason in last_error().
struct opened_file {
    std::shared_ptr<file_object> file;
    std::optional<native_place> place; // the state before the open
};
opened_file open_path(const path_argument& path, open_options how);

} // namespace platform
