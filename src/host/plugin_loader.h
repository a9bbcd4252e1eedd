#pragma once

#include "host/frame_calls.h"
#include "host/plugin_library.h"
#include "host/plugin_table.h"
#include "plugin_support/com/lock.h"

#include <list>
#include <optional>

struct IDownloadLib;

namespace pindrel {

// Brings plug-ins up and takes them down: on the frame thread, one by one, whoever asks for it. While a
// plug-in unloads it may wait for its own threads, and one of those may be asking for another plug-in. So
// nothing is loaded meanwhile, and who asks is refused at once.
class plugin_loader {
public:
    explicit plugin_loader(IDownloadLib& host) : host_(host) {}

    // For any thread.
    void set_table(plugin_table table);
    void set_frame(com_ptr<IAsynFrame> frame) { calls_->set_frame(std::move(frame)); } // none: nothing loads
    HRESULT load(const std::string& library);   // E_FAIL when it cannot be; a loaded one stays as it is
    HRESULT unload(const std::string& library); // E_UNEXPECTED when it is not loaded
    std::vector<std::string> loaded() const;    // in the order in which their loads ended

    // Sees to it that the library can be loaded: E_UNEXPECTED when it is known with another class.
    HRESULT add(const std::string& library, const guid& class_id);

    // The library that offers a service when it is loaded.
    std::optional<std::string> find_provider(const guid& service);

    // For the frame thread.
    void load_first();                    // what has no delay
    void load_due(std::uint32_t elapsed); // what nobody has tried yet so many milliseconds after the start
    void unload_all();                    // the last first; nothing is loaded until there is another frame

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
    const com_ptr<frame_calls> calls_ = platform::make_object<frame_calls>();

    // Those unloaded on request, for the frame thread alone. Their libraries stay until they are loaded anew
    // or all plug-ins have unloaded: another thread, or a plug-in that had itself unloaded, may still be in
    // their code.
    plugin_list unloaded_;

    // Never held while a plug-in is called. Only the frame thread changes the list.
    mutable plugin_support::mutex lock_;
    plugin_table table_;
    plugin_list loaded_;
};

} // namespace pindrel
