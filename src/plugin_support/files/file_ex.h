// Blocking file I/O. Every failure throws a file_exception.
#pragma once

#include "platform/files/file.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>

namespace plugin_support {

// An open file with a current position, at which reads and writes start and which they advance.
class file_ex {
public:
    enum open_mode {
        open_existing, // read and write, like the next two; shares reading
        create_new,    // fails if the file exists
        create_always, // truncates an existing file
        read_only,     // shares writing
    };

    // Returns the access, share mode and disposition that the mode stands for.
    static platform::open_options options_of(open_mode mode);

    file_ex() = default;
    file_ex(std::string_view path, open_mode mode);
    file_ex(std::u16string_view path, open_mode mode);

    // Takes ownership of an open file and sets the position to 0.
    void attach(platform::handle file);
    platform::handle detach() { return file_.release(); }

    void write_all(const void* data, std::size_t size);
    std::size_t write(const void* data, std::size_t size);
    void read_all(void* buffer, std::size_t size);    // throws if the file ends first
    std::size_t read(void* buffer, std::size_t size); // returns fewer bytes at the end of the file
    void seek(std::uint64_t position);
    std::uint64_t position() const { return position_; }
    void set_length(std::uint64_t length); // also seeks to the new end
    std::uint64_t length() const;
    void flush();

private:
    void open(std::string_view path, open_mode mode, const std::string& failure);

    platform::unique_handle file_;
    std::uint64_t position_ = 0;
};

} // namespace plugin_support
