// Files read and written while the caller waits. Whatever fails throws a file_exception.
#pragma once

#include "platform/handle.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace plugin_support {

// An open file and the position in it, where transfers begin and which they move on.
class file_ex {
public:
    enum open_mode {
        open_existing, // for reading and writing, as the next two; others may read meanwhile
        create_new,    // fails when the file exists
        create_always, // empties a file that exists
        read_only,     // others may write meanwhile
    };

    file_ex() = default;
    file_ex(std::string_view path, open_mode mode);
    file_ex(std::u16string_view path, open_mode mode);

    // Takes a file over, from its start on.
    void attach(platform::handle file);
    platform::handle detach() { return file_.release(); }

    void write_all(const void* data, std::size_t size);
    std::size_t write(const void* data, std::size_t size);
    void read_all(void* buffer, std::size_t size);    // throws when the file ends before
    std::size_t read(void* buffer, std::size_t size); // less than asked for at the end of the file
    void seek(std::uint64_t position);
    std::uint64_t position() const { return position_; }
    void set_length(std::uint64_t length); // and moves to the new end
    std::uint64_t length() const;
    void flush();

private:
    void open(std::string_view path, open_mode mode, const std::string& failure);

    platform::unique_handle file_;
    std::uint64_t position_ = 0;
};

} // namespace plugin_support
