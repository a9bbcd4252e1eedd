#pragma once

#include "interfaces/guid.h"

#include <cstdint>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace pindrel {

class setting;
class stat_data;

// A library that the host may load.
struct plugin_entry {
    static constexpr std::int32_t on_request = -1;

    std::string library;
    guid class_id;
    std::int32_t load_delay = on_request; // milliseconds from the start of the frame; 0 is with it
    bool attempted = false;               // the clock never tries twice
};

// Which libraries are plug-ins, and which of them offers a service that nobody has registered yet.
struct plugin_table {
    std::vector<plugin_entry> plugins;
    std::map<guid, std::string> providers;

    // Null when there is none.
    plugin_entry* find(std::string_view library);
};

// The section of the statistics data that keeps the delays which plug-ins were given, by their library.
inline constexpr const char* load_delay_section = "auto_load_delay";

// From the settings, or the one that is built in.
plugin_table read_plugin_table(setting& settings, stat_data& statistics);

// The library that brings the frame; it stands in no table.
plugin_entry read_framework_entry(setting& settings);

// From "a.dll;{class id};b.dll;{class id}": all of them are loaded at the start, and nothing on request.
plugin_table parse_plugin_list(std::string_view list);

} // namespace pindrel
