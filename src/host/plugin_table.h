#pragma once

#include "interfaces/com/guid.h"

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
    std::int32_t load_delay = on_request; // milliseconds after the frame starts; 0 loads it at the start
    bool attempted = false;               // a timed load is attempted only once
};

// The known plug-ins, and which of them to load for a service that is not registered yet.
struct plugin_table {
    std::vector<plugin_entry> plugins;
    std::map<guid, std::string> providers;

    // Returns the library's entry, or null if there is none.
    plugin_entry* find(std::string_view library);
};

// The section of the statistics data that stores the load delays set by SetAutoLoadDelay, by library.
inline constexpr const char* load_delay_section = "auto_load_delay";

// Returns the table from the settings, or else the built-in one.
plugin_table read_plugin_table(setting& settings, stat_data& statistics);

// Returns the entry of the framework library, which is in no table.
plugin_entry read_framework_entry(setting& settings);

// Parses "a.dll;{class id};b.dll;{class id}". All of them are loaded at the start, and none on request.
plugin_table parse_plugin_list(std::string_view list);

} // namespace pindrel
