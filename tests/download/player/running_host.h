#pragma once

#include "interfaces/cache/file_io_system.h"
#include "interfaces/host/download_lib.h"
#include "interfaces/host/download_lib_plugin.h"
#include "plugin_support/com/module.h"

#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace ferrant {

struct setting_value {
    std::string section, key;
    std::int64_t value;
};

// The host with its frame and the disk cache, running as long as this object lives. The code of this program
// meanwhile finds them, and the settings, as it would in a loaded plug-in. Only one may exist at a time.
class running_host {
public:
    // With a `cache`, that one serves in place of the real one. Throws a std::runtime_error if nothing
    // starts.
    explicit running_host(const std::vector<setting_value>& settings = {}, IFileIoSystem* cache = nullptr);
    ~running_host();

    IDownloadLib* operator->() const { return &*host_; }

    // Loads a plug-in of this program's own code, which is unloaded when the host ends. Throws a
    // std::runtime_error if it fails. Call it once.
    void load(com_ptr<IDownloadLibPlugin> plugin);

    // Runs the action on the frame thread, and returns when it has ended.
    void run(const std::function<void()>& action) const;
    // Waits until the condition holds, which is asked on the frame thread.
    void wait_until(const std::function<bool()>& condition) const;

private:
    class runner;

    void unload();

    const plugin_support::module_object<IDownloadLib> host_{"Pindrel.dll", CLSID_DownloadLib};
    std::unique_ptr<runner> runner_;
    com_ptr<IDownloadLibPlugin> plugin_;
};

} // namespace ferrant
