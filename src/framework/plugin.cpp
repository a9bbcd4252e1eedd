// The framework's plug-in entry object and class table.
#include "framework/frame/asyn_frame.h"
#include "interfaces/host/download_lib_plugin.h"

namespace framework {
namespace {

constexpr guid CLSID_DownloadLibPlugin = "{418A6572-27A1-4C14-9DB2-FBDD7BAFE6AA}"_guid;
constexpr guid CLSID_AsynFramePlugin = "{102BB7B2-307F-4F26-8EAC-54B1EE1F3F87}"_guid;

// Creates the frame. Returns null if its completion queue cannot be created.
com_ptr<CAsynFrame> make_frame() {
    com_ptr<IAsynFramePlugin> made;
    platform::create_object<CAsynFrame>(IAsynFramePlugin::iid, made.out_void());
    return static_cast<CAsynFrame*>(made.get());
}

// Starts and stops the process's one frame.
class CDownloadLibPlugin final : public platform::com_object<IDownloadLibPlugin> {
public:
    HRESULT GetPluginFlags(std::uint32_t* flags) override {
        if (!flags) return E_FAIL;
        *flags = 0;
        return S_OK;
    }

    HRESULT Load(IDownloadLib* host) override {
        if (!host) return E_FAIL;
        if (frame_) return E_UNEXPECTED;
        com_ptr<ISetting> settings;
        com_ptr<IStatDat> statistics;
        host->QueryObject(ISetting::iid, settings.out_void());
        host->QueryObject(IStatDat::iid, statistics.out_void());
        const bool run_in_ui_thread =
            plugin_support::setting(settings.get()).get_int("asyn_frame", "run_in_ui_thread", 0) != 0;

        const auto frame = make_frame();
        if (!frame) return E_FAIL;
        const HRESULT started = frame->start(host, run_in_ui_thread, settings.get(), statistics.get());
        if (succeeded(started)) frame_ = frame;
        return started;
    }

    HRESULT Unload() override {
        if (!frame_) return E_UNEXPECTED;
        const HRESULT stopped = frame_->Uninit();
        frame_ = nullptr;
        return stopped;
    }

    HRESULT CanStayResident() override { return 1; }

private:
    com_ptr<CAsynFrame> frame_;
};

} // namespace
} // namespace framework

std::span<const platform::class_entry> platform::library_classes() {
    static constexpr class_entry classes[] = {
        {framework::CLSID_DownloadLibPlugin, create_object<framework::CDownloadLibPlugin>},
        {framework::CLSID_AsynFramePlugin, create_object<framework::CAsynFrame>},
    };
    return classes;
}
