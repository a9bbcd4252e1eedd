// Three plug-ins, finch, heron and wren, follow a test's script, which they get from the host.
#pragma once

#include "interfaces/host/download_lib.h"

struct IPluginScript : IUnknown {
    static constexpr guid iid = "{5D0C5A6E-9C5B-4B0F-8C5E-3F1B7D0A9E01}"_guid;

    virtual HRESULT OnLoad(const char* plugin) = 0; // returns the result of the plug-in's Load
    virtual HRESULT OnUnload(const char* plugin) = 0;
};

inline constexpr guid script_plugin_class = "{5D0C5A6E-9C5B-4B0F-8C5E-3F1B7D0A9E02}"_guid;

// A plug-in offers a service, which is its own object.
constexpr guid service_of(std::string_view plugin) {
    guid id = script_plugin_class;
    id.data1 = static_cast<std::uint32_t>(plugin.front());
    return id;
}
