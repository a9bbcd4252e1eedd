/*
 * Opens, reads, writes and resizes files through the frame's asynchronous file objects, and turns
 * each refused call into a file_exception. A read or write first sets the part of the buffer it
 * covers, then starts the request on the open file. The operation's type is set last, so a request
 * that was refused leaves it as it was. The two free functions work on a path and need no device.
 */
#include "plugin_support/framework_client/file_device.h"

#include "platform/error.h"
#include "plugin_support/base/exceptions.h"
#include "plugin_support/framework_client/asyn_io_handler.h"
#include "plugin_support/framework_client/frame_thread.h"

namespace plugin_support {
namespace {

// Only E_FAIL comes with a system error number; the other failures are refused calls.
void check(HRESULT result, const char* failure) {
    debug_assert(in_frame_thread()); // or callers would report a fault of the disk
    if (succeeded(result)) return;
    // The error number is dropped for other failures, so that a stale one is not taken for their
    // cause. E_FAIL after system error 2 throws 2, while E_INVALIDARG throws no_error.
    const std::uint32_t code = result == E_FAIL ? platform::last_error() : platform::no_error;
    throw file_exception(failure, static_cast<std::int32_t>(code));
}

// The frame takes 64-bit sizes as two halves. A size of 0x1'4000'0000 (5 GiB) is passed as low
// word 0x4000'0000 and high word 1.
std::uint32_t low_word(std::uint64_t number) {
    return static_cast<std::uint32_t>(number);
}

std::uint32_t high_word(std::uint64_t number) {
    return static_cast<std::uint32_t>(number >> 32);
}

// The length goes with the pointer in each call because a string_view need not end with a null
// character.
std::uint32_t length_of(std::string_view path) {
    return static_cast<std::uint32_t>(path.size());
}

} // namespace

void asyn_file_device::open(std::string_view path, file_ex::open_mode mode, bool unbuffered) {
    vorhelm_assert(!file_);
    platform::open_options how = file_ex::options_of(mode);
    if (unbuffered) how.flags |= platform::flag_unbuffered;
    com_ptr<IAsynFile> opened;
    check(module_frame->CreateFile(opened.out()), "open error");
    check(opened->Open(length_of(path), path.data(), how.access, how.share, how.disposition, how.flags),
          "open error");
    // Stored only after both checks, so a failed open leaves the device empty and open can be
    // called again.
    file_ = std::move(opened);
}

void asyn_file_device::close() {
    // The move empties file_ first, so a second close, such as the destructor's, does nothing.
    if (const com_ptr<IAsynFile> closed = std::move(file_)) closed->Close();
}

// The window is checked, or a bad one would transfer the previous request's bytes.
void asyn_file_device::read(asyn_io_operation& operation, std::uint32_t length, std::uint32_t offset) {
    constexpr const char* failure = "read error";
    // Read takes no range itself, so this must come first. Note that the offset is passed before
    // the length here, the reverse of this function's own parameters.
    check(operation.get()->SetOpBufferRange(offset, length), failure);
    check(file(failure).Read(operation.get()), failure);
    operation.type = io_type::read_file;
}

void asyn_file_device::write(asyn_io_operation& operation, std::uint32_t length, std::uint32_t offset) {
    constexpr const char* failure = "write error";
    check(operation.get()->SetOpBufferRange(offset, length), failure);
    check(file(failure).Write(operation.get()), failure);
    operation.type = io_type::write_file;
}

void asyn_file_device::post_empty_operation(asyn_io_operation& operation) {
    constexpr const char* failure = "flush file error";
    // A flush transfers no data, so it needs no buffer range.
    check(file(failure).Flush(operation.get()), failure);
    operation.type = io_type::flush_file;
}

std::uint64_t asyn_file_device::get_file_size() const {
    constexpr const char* failure = "get_filesize error";
    std::uint64_t size = 0;
    check(file(failure).GetFileSize(&size), failure);
    return size;
}

void asyn_file_device::set_file_size(std::uint64_t size) {
    constexpr const char* failure = "set_filesize error";
    check(file(failure).SetFileSize(low_word(size), high_word(size)), failure);
}

IAsynFile& asyn_file_device::file(const char* failure) const {
    // This code tells a device without a file from a refused call, which check reports with
    // no_error.
    if (!file_) throw file_exception(failure, platform::invalid_handle);
    return *file_;
}

void asyn_create_file(std::uint64_t size, std::string_view path, asyn_io_operation& operation) {
    // Both size halves and the path length are std::uint32_t, so the compiler would not notice if
    // they were swapped.
    check(module_frame->CreateFileWithSize(operation.get(), low_word(size), high_word(size), length_of(path),
                                           path.data()),
          "createfile error");
    operation.type = io_type::create_file;
}

void asyn_resize_file(std::uint64_t size, std::string_view path, asyn_io_operation& operation) {
    check(module_frame->CreateFileWithSizeChecked(operation.get(), low_word(size), high_word(size),
                                                  length_of(path), path.data()),
          "resizefile error");
    operation.type = io_type::resize_file;
}

} // namespace plugin_support
