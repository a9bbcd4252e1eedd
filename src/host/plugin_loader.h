#pragma once

#include "host/plugin_library.h"
#include "host/plugin_table.h"
#include "plugin_support/base/failure_log.h"
#include "plugin_support/com/lock.h"
#include "plugin_support/framework_client/frame_calls.h"

#include <list>
#include <optional>

struct IDownloadLib;

namespace pindrel {

// Loads and unloads plug-ins, one at a time and on the frame thread, whichever thread asks. An unloading
// plug-in may join its own threads, one of which may be requesting another plug-in; so during an unload, load
// requests are refused at once.
class plugin_loader {
public:
    explicit plugin_loader(IDownloadLib& host) : host_(host) {}

    // These are thread-safe.
    void set_table(plugin_table table);
    // Null disables loading.
    void set_frame(com_ptr<IAsynFrame> frame) { calls_->set_frame(std::move(frame)); }
    HRESULT load(const std::string& library);   // E_FAIL on failure; no effect if already loaded
    HRESULT unload(const std::string& library); // E_UNEXPECTED if it is not loaded
    std::vector<std::string> loaded() const;    // in the order in which their loads ended

    // Adds the library to the table. Returns E_UNEXPECTED if it is already listed with another class id.
    HRESULT add(const std::string& library, const guid& class_id);

    // Returns the library that provides a service once it is loaded.
    std::optional<std::string> find_provider(const guid& service);

    // These are for the frame thread only.
    void load_first();                    // the plug-ins without a delay
    void load_due(std::uint32_t elapsed); // those not yet attempted whose delay in milliseconds has passed
    void unload_all();                    // in reverse order; nothing loads until another frame is set

private:
    struct loaded_plugin {
        std::string name;
        plugin_library library;
        bool complete = false; // its Load has returned
    };
    using plugin_list = std::list<loaded_plugin>;

    HRESULT load_here(const std::string& library);
    HRESULT unload_here(const std::string& library);
    void unload(plugin_list::iterator plugin);
    plugin_list::iterator find(const std::string& library);
    std::optional<std::string> take_due(std::uint32_t elapsed);

    IDownloadLib& host_;
    const com_ptr<plugin_support::frame_calls> calls_ = platform::make_object<plugin_support::frame_calls>();

    // Plug-ins unloaded on request; frame thread only. Their libraries stay mapped until they are loaded
    // again or all plug-ins have unloaded: another thread, or a plug-in that requested its own unload, may
    // still be running their code.
    plugin_list unloaded_;

    plugin_support::failure_log log_{"loading a plug-in"}; // frame thread only

    // Never held while a plug-in is called. Only the frame thread changes the list.
    mutable plugin_support::mutex lock_;
    plugin_table table_;
    plugin_list loaded_;
};

} // namespace pindrel
