// Asynchronous files for plug-ins. Everything here belongs to the frame thread. A call that fails at once
// throws a file_exception; a request that has started completes at the handler of its operation.
#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/frame/asyn_file.h"
#include "plugin_support/files/file_ex.h"

namespace plugin_support {

class asyn_io_operation;

// A file of the framework. It is closed at the latest when the device is destroyed.
class asyn_file_device {
public:
    asyn_file_device() = default;
    asyn_file_device(std::string_view path, file_ex::open_mode mode, bool unbuffered = false) {
        open(path, mode, unbuffered);
    }
    asyn_file_device(const asyn_file_device&) = delete;
    asyn_file_device& operator=(const asyn_file_device&) = delete;
    ~asyn_file_device() { close(); }

    // Opens a file on a device that has none. A completed write to an unbuffered file is on the disk.
    void open(std::string_view path, file_ex::open_mode mode, bool unbuffered = false);
    void create(std::string_view path) { open(path, file_ex::create_always); }

    // Closes the file, if there is one. Requests that have not begun end with operation_aborted.
    void close();

    // Transfer a part of the operation's buffer, at the operation's file position.
    void read(asyn_io_operation& operation, std::uint32_t length, std::uint32_t offset);
    void write(asyn_io_operation& operation, std::uint32_t length, std::uint32_t offset);

    // Flushes the writes that have completed.
    void post_empty_operation(asyn_io_operation& operation);

    std::uint64_t get_file_size() const;
    void set_file_size(std::uint64_t size); // not 0

private:
    // Returns the open file. Throws a file_exception with the text if there is none.
    IAsynFile& file(const char* failure) const;

    com_ptr<IAsynFile> file_; // null unless it is open
};

// Creates a file of the size (not 0), with its space reserved. An existing file is emptied first.
void asyn_create_file(std::uint64_t size, std::string_view path, asyn_io_operation& operation);

// Truncates or grows an existing file to the size (not 0).
void asyn_resize_file(std::uint64_t size, std::string_view path, asyn_io_operation& operation);

} // namespace plugin_support
