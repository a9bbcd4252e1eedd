#include "plugin_support/files/file_ex.h"

#include "platform/error.h"
#include "platform/text/text.h"
#include "plugin_support/base/exceptions.h"

namespace plugin_support {
namespace {

[[noreturn]] void fail(const std::string& text) {
    throw file_exception(text, platform::last_error());
}

} // namespace

platform::open_options file_ex::options_of(open_mode mode) {
    using namespace platform;
    switch (mode) {
    case create_new: return {access_read | access_write, share_read, platform::create_new};
    case create_always: return {access_read | access_write, share_read, platform::create_always};
    case read_only: return {access_read, share_read | share_write, platform::open_existing};
    case open_existing: break;
    }
    return {access_read | access_write, share_read, platform::open_existing};
}

file_ex::file_ex(std::string_view path, open_mode mode) {
    open(path, mode, "open file:" + std::string(path) + " error ");
}

file_ex::file_ex(std::u16string_view path, open_mode mode) {
    open(platform::to_utf8(path), mode, "open file: error ");
}

void file_ex::open(std::string_view path, open_mode mode, const std::string& failure) {
    file_ = platform::open_file(path, options_of(mode));
    if (!file_) fail(failure);
}

void file_ex::attach(platform::handle file) {
    file_.reset(file);
    position_ = 0;
}

void file_ex::write_all(const void* data, std::size_t size) {
    if (size == 0) return;
    if (!platform::write_at(file_.get(), position_, data, size)) fail("write file error");
    position_ += size;
}

std::size_t file_ex::write(const void* data, std::size_t size) {
    write_all(data, size);
    return size;
}

void file_ex::read_all(void* buffer, std::size_t size) {
    if (read(buffer, size) < size)
        throw file_exception("while read file, only success read part data", platform::end_of_file);
}

std::size_t file_ex::read(void* buffer, std::size_t size) {
    const auto count = platform::read_at(file_.get(), position_, buffer, size);
    if (!count) fail("read file error");
    position_ += *count;
    return *count;
}

void file_ex::seek(std::uint64_t position) {
    if (!file_) throw file_exception("set file pos error", platform::invalid_handle);
    position_ = position;
}

void file_ex::set_length(std::uint64_t length) {
    seek(length);
    if (!platform::resize(file_.get(), length)) fail("set file length error");
}

std::uint64_t file_ex::length() const {
    const auto info = platform::get_file_info(file_.get());
    if (!info) fail("get file length error");
    return info->size;
}

void file_ex::flush() {
    if (!platform::flush(file_.get())) fail("flush file error");
}

} // namespace plugin_support
