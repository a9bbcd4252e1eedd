// What stands behind a file's handle. For this layer's own sources only.
#pragma once

#include "platform/files/file.h"
#include "platform/files/internal/native_place.h"
#include "platform/files/internal/share_table.h"
#include "platform/internal/descriptor.h"
#include "platform/internal/object_table.h"

#include <mutex>
#include <shared_mutex>

namespace platform {

// The bits of file_access that let one read a file's content, and those that let one write it.
inline constexpr std::uint32_t any_read_access = access_read | access_read_data;
inline constexpr std::uint32_t any_write_access = access_write | access_write_data;

// O_RDONLY, O_WRONLY or O_RDWR.
int access_mode(std::uint32_t access);

// How a transfer ended. The bytes that were moved before an error count.
struct transfer_result {
    std::uint32_t error;
    std::size_t bytes;
};

// An open file. Its transfers run on any number of threads at once. Closing it, and changing its length, wait
// until those that run have ended; those that come after the closing end with operation_aborted.
// Nothing here touches last_error().
class file_object final : public object {
public:
    // Takes over the descriptor, unless that is a sharing_violation.
    std::uint32_t open(unique_descriptor&& file, const open_options& how);
    void on_close() override;

    // A plain buffer is a list of one page.
    transfer_result read(std::uint64_t position, const page_list& memory); // end_of_file when nothing is left
    transfer_result write(std::uint64_t position, const page_list& memory); // everything, or an error
    std::uint32_t flush();
    std::uint32_t resize(std::uint64_t size);

    int descriptor() const { return file_.get(); } // open for as long as the object lives

private:
    std::shared_lock<std::shared_mutex> join_transfers();
    std::unique_lock<std::shared_mutex> wait_for_transfers();
    std::uint32_t reserve_gap(std::uint64_t position); // the space between the end and the position

    unique_descriptor file_;
    unique_descriptor direct_; // goes past the system's cache; only for aligned transfers, and not everywhere
    share_claim claim_;
    std::uint32_t access_ = 0;
    bool write_through_ = false;
    bool delete_on_close_ = false;
    bool closed_ = false;
    std::mutex turnstile_; // held by who waits for the transfers to end, so that no new ones overtake
    std::shared_mutex transfers_;
};

// Opens what stands at the place, or makes it there, and returns the reason when it cannot.
std::uint32_t open_at(const native_place& place, const open_options& how, file_object& opened);

// The same for a path, whoever deletes, makes or replaces the file meanwhile. Both are null when it fails,
// with the reason in last_error().
struct opened_file {
    std::shared_ptr<file_object> file;
    std::optional<native_place> place; // as it was before
};
opened_file open_path(std::string_view path, open_options how);

} // namespace platform
