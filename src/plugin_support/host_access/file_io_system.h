#pragma once

#include "interfaces/cache/file_io_system.h"
#include "interfaces/com/com_ptr.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/ranges/list_setters.h"

namespace plugin_support {

// A wrapper of the disk cache service. Both start methods return the id of a new unit, or `none` if there is
// no cache.
class file_io_system {
public:
    static constexpr std::uint32_t none = 0xFFFFFFFF;

    file_io_system() = default;
    explicit file_io_system(IFileIoSystem* service) : service_(service) {}

    std::uint32_t start_operation(IFileIoSystemEvents* sink, std::uint64_t file_size, std::string_view path,
                                  const range_queue& valid, bool keep_open, bool read_only) const {
        std::uint32_t unit = none;
        if (service_)
            service_->OpenUnit(sink, file_size, STRING_EX(path), range_queue_to_array(valid), keep_open,
                               read_only, &unit);
        return unit;
    }
    std::uint32_t start_operation_from(IFileIoSystemEvents* sink, std::uint64_t file_size) const {
        std::uint32_t unit = none;
        if (service_) service_->OpenEmptyUnit(sink, file_size, &unit);
        return unit;
    }

    // Gives access to the service's other methods. The service must be present.
    IFileIoSystem* operator->() const { return service_.get(); }
    explicit operator bool() const { return static_cast<bool>(service_); }

private:
    com_ptr<IFileIoSystem> service_;
};

// This library's instance, valid from Load to Unload.
inline file_io_system module_file_io_system;

// Sets the library's instance, unless it is already set.
inline void create_file_io_system(IFileIoSystem* service) {
    if (!module_file_io_system) module_file_io_system = file_io_system(service);
}
inline void destroy_file_io_system() {
    module_file_io_system = {};
}

} // namespace plugin_support
