#include "download/player/running_host.h"

#include "plugin_support/com/plugin_object.h"
#include "plugin_support/framework_client/asyn_message_handler.h"
#include "plugin_support/host_access/file_io_system.h"
#include "plugin_support/host_access/setting.h"

#include <chrono>
#include <stdexcept>
#include <thread>

namespace ferrant {
namespace {

using plugin_support::module_frame;

template <class I>
com_ptr<I> service_of(IDownloadLib& host) {
    com_ptr<I> service;
    if (failed(host.QueryObject(I::iid, service.out_void())))
        throw std::runtime_error("the host lacks a service");
    return service;
}

} // namespace

class running_host::runner final : public plugin_support::asyn_message_handler {
    void on_message(std::uint32_t, std::intptr_t action, std::intptr_t) override {
        (*reinterpret_cast<const std::function<void()>*>(action))();
    }
    void on_message_canceled(std::uint32_t, std::intptr_t, std::intptr_t) override {}
};

running_host::running_host(const std::vector<setting_value>& settings, IFileIoSystem* cache) {
    if (!host_) throw std::runtime_error("there is no Pindrel.dll beside this program");
    plugin_support::create_setting(service_of<ISetting>(*host_).get());
    for (const auto& [section, key, value] : settings)
        plugin_support::module_setting.set_int64(section, key, value);
    if (failed(host_->Init(plugin_support::STRING_EX("Brundle.dll;{86524B8D-699B-413B-997E-64AB39DF4F0E}"))))
        throw std::runtime_error("the host does not start");
    module_frame = service_of<IAsynFrame>(*host_);
    plugin_support::create_file_io_system(cache ? cache : service_of<IFileIoSystem>(*host_).get());
    runner_ = std::make_unique<runner>();
}

running_host::~running_host() {
    run([&] { unload(); }); // the callback under way has returned
    runner_.reset();
    plugin_support::destroy_file_io_system();
    plugin_support::destroy_setting();
    module_frame = nullptr;
    host_->Uninit();
    plugin_support::module_host = nullptr; // or it keeps the host
}

void running_host::load(com_ptr<IDownloadLibPlugin> plugin) {
    HRESULT loaded = E_FAIL;
    run([&] { loaded = plugin->Load(&*host_); });
    if (failed(loaded)) throw std::runtime_error("the program's own plug-in does not load");
    plugin_ = std::move(plugin);
}

// An Unload clears what this program shares with the plug-in.
void running_host::unload() {
    if (!plugin_) return;
    const auto shared =
        std::tuple(module_frame, plugin_support::module_setting, plugin_support::module_file_io_system);
    plugin_->Unload();
    plugin_ = nullptr;
    std::tie(module_frame, plugin_support::module_setting, plugin_support::module_file_io_system) = shared;
}

void running_host::run(const std::function<void()>& action) const {
    runner_->send_message(0, reinterpret_cast<std::intptr_t>(&action), 0);
}

void running_host::wait_until(const std::function<bool()>& condition) const {
    for (bool holds = false; run([&] { holds = condition(); }), !holds;)
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

} // namespace ferrant
