/*
 * Provides a real host whose plug-ins are driven by the test. The constructor writes the plug-in
 * table into the settings and registers the script with the host; each plug-in then fetches the
 * script by its iid and reports its load and unload, which run the handlers and fill the log. The
 * test has to call Init and Uninit itself.
 */
#pragma once

#include "host/download_lib.h"
#include "host/plugins/script.h"
#include "platform/threads/clock.h"
#include "plugin_support/com/guid_text.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"

#include <functional>
#include <gmock/gmock.h>
#include <map>

namespace pindrel {

// The plug-ins' handlers, and a log of their loads and unloads, as "+finch" and "-finch".
struct plugin_script : platform::com_object<IPluginScript> {
    using handler = std::function<HRESULT()>;

    HRESULT OnLoad(const char* plugin) override {
        const HRESULT result = run(on_load, plugin);
        // Logged after the handler, so a plug-in that is loaded by the handler comes first. A
        // failed load leaves no event.
        if (succeeded(result)) events.push_back('+' + std::string(plugin));
        return result;
    }
    HRESULT OnUnload(const char* plugin) override {
        // Logged before the handler, so the event stands even if the handler fails.
        events.push_back('-' + std::string(plugin));
        return run(on_unload, plugin);
    }

    // Keyed by plug-in name; a plug-in without a handler succeeds.
    std::map<std::string, handler> on_load, on_unload;
    std::vector<std::string> events;

private:
    static HRESULT run(const std::map<std::string, handler>& handlers, const char* plugin) {
        const auto found = handlers.find(plugin);
        return found == handlers.end() ? S_OK : found->second();
    }
};

// A host whose plug-ins follow a script. Each is given by name and load delay.
class scripted_host {
public:
    explicit scripted_host(std::initializer_list<std::pair<std::string, int>> plugins) {
        int n = 0;
        for (const auto& [name, delay] : plugins) {
            // Numbers start at 1: finch and wren become dll_1 and dll_2, with a count of 2.
            const std::string number = std::to_string(++n);
            settings->set_string("com_plugin", "dll_" + number, name + ".dll");
            settings->set_string("com_plugin", "clsid_" + number,
                                 plugin_support::guid_to_string(script_plugin_class));
            settings->set_int("com_plugin", "load_delay_" + number, delay);
            settings->set_string("riid2dll", "dll_" + number, name + ".dll");
            settings->set_string("riid2dll", "iid_" + number,
                                 plugin_support::guid_to_string(service_of(name)));
        }
        settings->set_int("com_plugin", "count", n);
        settings->set_int("riid2dll", "count", n);
        // Must precede Init, which already loads the plug-ins with delay 0.
        host->RegisterObject(IPluginScript::iid, script.get());
    }

    bool offers(std::string_view plugin) {
        com_ptr<IUnknown> service;
        return succeeded(host->QueryObject(service_of(plugin), service.out_void()));
    }
    std::vector<std::string> loaded() {
        std::vector<std::string> names;
        plugin_support::CStringArraySetter setter(&names);
        host->EnumPlugins(&setter);
        return names;
    }

    // Advances the clock and lets the due timers fire.
    void pass(std::uint32_t milliseconds) {
        // The clock moves first, so that the timers are due when the messages below arrive.
        platform::set_tick64(platform::tick64() + milliseconds);
        // One timer fires before each message, and the frame and the host have three.
        for (int i = 0; i < 4; ++i)
            EXPECT_EQ(host->UnloadPlugin(plugin_support::STRING_EX("none")), E_UNEXPECTED);
    }

    // Declared first, so it exists before the host is made and is destroyed after it.
    const plugin_support::singleton_use<setting> settings;
    const com_ptr<plugin_script> script = platform::make_object<plugin_script>();
    const com_ptr<CDownloadLib> host = platform::make_object<CDownloadLib>();
};

} // namespace pindrel
