#include "host/plugin_table.h"

#include "host/stores/setting.h"
#include "host/stores/stat_data.h"
#include "plugin_support/com/guid_text.h"
#include "plugin_support/text/text_tools.h"

#include <algorithm>

namespace pindrel {
namespace {

using plugin_support::string_to_guid;

constexpr const char* framework_library = "framework.dll";
constexpr const char* framework_class = "{418A6572-27A1-4C14-9DB2-FBDD7BAFE6AA}";

struct built_in_plugin {
    const char* library;
    guid class_id;
    std::int32_t load_delay;
    bool fixed = false; // SetAutoLoadDelay does not change it
};

constexpr built_in_plugin built_in_plugins[] = {
    {"Corvale.dll", "{E3732DC9-1F77-44DC-A332-A686A8745F9E}"_guid, 1000},
    {"Brundle.dll", "{86524B8D-699B-413B-997E-64AB39DF4F0E}"_guid, plugin_entry::on_request},
    {"Wendle.dll", "{8AE4BCC0-7638-4767-B1B5-C9EC6FE86AF5}"_guid, plugin_entry::on_request},
    {"Ferrant.dll", "{F2D97D87-6BDB-4471-B1DA-732982928EDD}"_guid, plugin_entry::on_request},
    {"Halvesta.dll", "{B15875F3-B715-4F50-AECD-B4764D5C21B5}"_guid, 2000},
    {"Dorrin.dll", "{8A1E8319-C1D0-4E32-8487-9EFE7AF61F7A}"_guid, plugin_entry::on_request},
    {"stat.dll", "{75CB3146-82EE-4C06-95DD-01B09FF38266}"_guid, plugin_entry::on_request},
    {"Sibbet.dll", "{B86C153E-836B-489B-A333-930A7F22A1D4}"_guid, 2000},
    {"Quorel.dll", "{D28B235D-4DFC-4CAF-9CF2-61C6199AA713}"_guid, 0, true},
};

struct built_in_provider {
    guid service;
    const char* library;
};

constexpr built_in_provider built_in_providers[] = {
    {"{56859D2F-D56B-439A-BD79-6211C333D05B}"_guid, "Corvale.dll"},  // IBackAgent
    {"{91453857-E5CB-4C2F-B0C5-74F961850055}"_guid, "Wendle.dll"},   // IDownloadDispatcher
    {"{82B08F8B-1ECC-4240-8A33-D2E19E51C135}"_guid, "Brundle.dll"},  // IFileIoSystem
    {"{CF9EF3F6-C62D-4CD7-A5DF-9DA74392F5D7}"_guid, "Ferrant.dll"},  // IP2sp
    {"{45A935AA-9822-4FA5-9DE3-579E76522C94}"_guid, "Halvesta.dll"}, // IHalvesta
    {"{6782F93B-40FE-4F7F-9888-E73C6323221F}"_guid, "Dorrin.dll"},   // IZuPfmc
    {"{772D1C1A-319C-4433-9DCE-2499CCBC503A}"_guid, "stat.dll"},     // IZuStatistics
    {"{FEBBC3B4-32CE-4B63-927B-95D8212DA092}"_guid, "Sibbet.dll"},   // IDownloadLibPeerId
    {"{1C8F7FCA-A638-4875-B979-0DC14C4A6791}"_guid, "Quorel.dll"},   // IUpdateCtrl
};

constexpr bool is_built_in(std::string_view library) {
    return std::ranges::any_of(built_in_plugins,
                               [=](const built_in_plugin& row) { return row.library == library; });
}
static_assert(std::ranges::all_of(built_in_providers, is_built_in, &built_in_provider::library),
              "a service whose provider is not listed would never be found");

} // namespace

plugin_entry* plugin_table::find(std::string_view library) {
    const auto found = std::ranges::find(plugins, library, &plugin_entry::library);
    return found == plugins.end() ? nullptr : &*found;
}

plugin_table read_plugin_table(setting& settings, stat_data& statistics) {
    plugin_table table;
    const int plugins = settings.get_int("com_plugin", "count", 0);
    for (int n = 1; n <= plugins; ++n) {
        const std::string number = std::to_string(n);
        table.plugins.push_back({settings.get_string("com_plugin", "dll_" + number, ""),
                                 string_to_guid(settings.get_string("com_plugin", "clsid_" + number, "")),
                                 settings.get_int("com_plugin", "load_delay_" + number, 0)});
    }
    if (plugins <= 0)
        for (const built_in_plugin& row : built_in_plugins)
            table.plugins.push_back(
                {row.library, row.class_id,
                 row.fixed ? row.load_delay
                           : statistics.get_int(load_delay_section, row.library, row.load_delay)});

    const int providers = settings.get_int("riid2dll", "count", 0);
    for (int n = 1; n <= providers; ++n) {
        const std::string number = std::to_string(n);
        table.providers[string_to_guid(settings.get_string("riid2dll", "iid_" + number, ""))] =
            settings.get_string("riid2dll", "dll_" + number, "");
    }
    if (providers <= 0)
        for (const built_in_provider& row : built_in_providers) table.providers[row.service] = row.library;
    return table;
}

plugin_entry read_framework_entry(setting& settings) {
    return {settings.get_string("com_plugin", "framework_dll", framework_library),
            string_to_guid(settings.get_string("com_plugin", "framework_clsid", framework_class))};
}

plugin_table parse_plugin_list(std::string_view list) {
    std::vector<std::string> items;
    plugin_support::split_string(list, ';', items);
    plugin_table table;
    for (std::size_t i = 0; i + 1 < items.size(); i += 2)
        if (items[i] != framework_library)
            table.plugins.push_back({items[i], string_to_guid(items[i + 1]), 0});
    return table;
}

} // namespace pindrel
