#pragma once

#include "host/objects/global_export_object.h"
#include "host/objects/msg_pool.h"
#include "host/plugin_loader.h"
#include "host/stores/setting_service.h"
#include "host/stores/stored_services.h"
#include "interfaces/frame/asyn_frame_events.h"
#include "interfaces/frame/asyn_timer_events.h"
#include "interfaces/host/download_lib_events.h"
#include "plugin_support/com/events_raiser.h"
#include "plugin_support/com/singleton.h"

#include <atomic>
#include <map>
#include <optional>

namespace pindrel {

// The host: the one object through which the program and its plug-ins find each other's services. Any thread
// may call it at any time. Its lock is held while sinks are notified of registrations, but never while a
// plug-in loads or unloads, nor while waiting for the frame thread.
class CDownloadLib final : public platform::com_object<IDownloadLib2, IAsynFrameEvents, IAsynTimerEvents>,
                           private plugin_support::CEventsRaiser<IDownloadLibEvents> {
public:
    HRESULT Advise(IDownloadLibEvents* sink) override { return CEventsRaiser::Advise(sink); }
    HRESULT Unadvise(IDownloadLibEvents* sink) override { return CEventsRaiser::Unadvise(sink); }
    HRESULT GetFlags(std::uint32_t* flags) override {
        *flags = 0;
        return S_OK;
    }

    HRESULT Init(tagSTRING plugins) override;
    HRESULT Uninit() override;

    HRESULT RegisterObject(const guid& id, IUnknown* object) override;
    HRESULT UnregisterObject(const guid& id) override;
    HRESULT QueryObject(const guid& id, void** out) override;
    HRESULT QueryRegisteredObject(const guid& id, void** out) override;
    HRESULT CreateObject(const guid& class_id, const guid& id, void** out) override;

    HRESULT LoadPlugin(tagSTRING library, guid class_id) override;
    HRESULT UnloadPlugin(tagSTRING library) override;
    HRESULT EnumPlugins(IStringArraySetter* names) override;
    HRESULT SetAutoLoadDelay(tagSTRING library, std::int32_t milliseconds) override;

private:
    enum class state {
        stopped,  // no frame and no plug-ins; the stores are available
        starting, // Init waits until the frame has started and loaded the first plug-ins
        running,  // plug-ins load when they are due or requested
        stopping, // nothing loads any more; plug-ins unload in reverse order
    };

    using com_object::lock_; // CEventsRaiser has its own lock_

    void* find_other_interface(const guid& id) override;

    // Raises an event. If memory runs out the sinks miss it, but the change that it reports stands.
    template <class... Notice>
    void notify(const Notice&... notice);

    HRESULT start(std::string_view plugins);
    void register_built_in_services();
    void unregister_built_in_services();

    void attach_frame(com_ptr<IAsynFrame> frame);
    void detach_frame();
    HRESULT OnFrameStart() override;
    HRESULT OnFrameStop() override;
    HRESULT OnTimer(std::uint32_t timer_id) override;

    const plugin_support::singleton_use<setting> setting_;
    const plugin_support::singleton_use<stat_data> stat_data_;

    std::atomic<state> state_ = state::stopped;
    std::uint32_t inits_ = 0;    // calls not yet matched by an Uninit
    HRESULT init_result_ = S_OK; // the first Init's result, which the later ones repeat
    std::uint32_t start_tick_ = 0;

    // The services. The stores can be queried even while they are not registered.
    const com_ptr<CSetting> setting_service_ = platform::make_object<CSetting>();
    const std::map<guid, com_ptr<IUnknown>> stores_{
        {ISetting::iid, com_ptr<ISetting>(setting_service_)},
        {IStatDat::iid, platform::make_object<CStatDat>()},
        {IStatDatEncrpyt::iid, platform::make_object<CStatDatEncrypt>()},
        {IPeerConf::iid, platform::make_object<CPeerConf>()},
    };
    std::map<guid, com_ptr<IUnknown>> services_;
    com_ptr<IAsynFrame> frame_; // while it is registered

    // These exist from Init to Uninit.
    com_ptr<CGlobalExportObject> global_export_;
    std::optional<plugin_support::singleton_use<msg_pool>> message_pool_;
    plugin_library framework_;
    plugin_loader plugins_{*this};
};

} // namespace pindrel
