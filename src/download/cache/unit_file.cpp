#include "download/cache/unit_file.h"

#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/files/file.h"
#include "plugin_support/base/assertion.h"

namespace brundle {
namespace {

// A completed write is on the disk either way. But only a large file bypasses the page cache, where others
// would lose their place to it: a small one is soon read again, to be hashed.
std::uint32_t choose_flags(const std::string& path) {
    constexpr std::uint64_t small_file = 1 << 20;
    const auto info = platform::get_file_info(path);
    const bool is_small = info && info->size <= small_file;
    return is_small ? platform::flag_write_through : platform::flag_unbuffered;
}

} // namespace

void unit_file::assign(file_options options) {
    close();
    options_ = std::move(options);
    ++generation_;
    failure_logged_ = false;
}

IAsynFile* unit_file::acquire_device() {
    ++uses_;
    if (!device_ && has_path()) open();
    return device_.get();
}

void unit_file::release_device() {
    debug_assert(uses_ != 0);
    if (--uses_ == 0 && !options_.keep_open) close();
}

void unit_file::open() {
    using namespace platform;
    const std::string& path = options_.path;
    const std::uint32_t access = options_.read_only ? access_read : access_read | access_write;
    const std::uint32_t flags = choose_flags(path) | attribute_normal;
    com_ptr<IAsynFile> device = factory_();
    if (device && succeeded(device->Open(static_cast<std::uint32_t>(path.size()), path.c_str(), access,
                                         share_read | share_write, open_existing, flags))) {
        device_ = std::move(device);
    } else if (!std::exchange(failure_logged_, true)) {
        // The sink gets only transfer_error, which does not say why.
        const std::uint32_t error = last_error();
        write_debug_text("disk cache: cannot open " + path + ", error " + std::to_string(error));
    }
}

void unit_file::close() {
    if (const com_ptr<IAsynFile> device = std::move(device_)) device->Close();
}

} // namespace brundle
