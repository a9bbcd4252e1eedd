#include "download/player/running_host.h"

#include "plugin_support/com/module_frame.h"
#include "plugin_support/framework_client/asyn_message_handler.h"
#include "plugin_support/host_access/file_io_system.h"
#include "plugin_support/host_access/setting.h"

#include <stdexcept>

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
    run([] {}); // the callback under way has returned
    runner_.reset();
    plugin_support::destroy_file_io_system();
    plugin_support::destroy_setting();
    module_frame = nullptr;
    host_->Uninit();
}

void running_host::run(const std::function<void()>& action) const {
    runner_->send_message(0, reinterpret_cast<std::intptr_t>(&action), 0);
}

} // namespace ferrant
