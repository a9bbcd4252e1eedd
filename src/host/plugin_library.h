#pragma once

#include "interfaces/com_ptr.h"
#include "interfaces/download_lib_plugin.h"
#include "platform/handle.h"

#include <string>

namespace pindrel {

struct plugin_entry;

// A plug-in's library, and the object in it that the host loads; both are there, or neither. At the end, the
// library stays mapped if anybody still refers to one of its objects.
class plugin_library {
public:
    plugin_library() = default;
    explicit plugin_library(const plugin_entry& entry);
    plugin_library(plugin_library&&) = default;
    plugin_library& operator=(plugin_library&& other) noexcept;
    ~plugin_library() { close(); }

    explicit operator bool() const { return static_cast<bool>(object_); }
    IDownloadLibPlugin* operator->() const { return object_.get(); }

private:
    void close();

    platform::unique_handle module_;
    com_ptr<IDownloadLibPlugin> object_;
};

} // namespace pindrel
