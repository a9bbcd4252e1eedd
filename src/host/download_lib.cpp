#include "host/download_lib.h"

#include "host/objects/connect_info.h"
#include "host/objects/download_lib_utility.h"
#include "host/objects/language_service.h"
#include "host/objects/zu_data.h"
#include "host/user_limits.h"
#include "interfaces/com/string_array_setter.h"
#include "interfaces/frame/speed_limit.h"
#include "platform/debug_text.h"
#include "platform/error.h"
#include "platform/threads/clock.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/text/charset.h"

namespace pindrel {
namespace {

using platform::catch_bad_alloc;
using platform::make_object;
using plugin_support::charset_analyser;

enum frame_timer : std::uint32_t { delayed_loads = 1, statistics_save = 2 };

} // namespace

template <class... Notice>
void CDownloadLib::notify(const Notice&... notice) {
    catch_bad_alloc([&] { raise(notice...); });
}

void* CDownloadLib::find_other_interface(const guid& id) {
    return id == IDownloadLib::iid ? static_cast<IDownloadLib2*>(this) : nullptr;
}

HRESULT CDownloadLib::Init(tagSTRING plugins) {
    {
        const std::scoped_lock guard(lock_);
        if (state_ == state::stopping) return E_UNEXPECTED;
        if (++inits_ > 1) return init_result_;
        init_result_ = S_OK;
        state_ = state::starting;
    }
    const HRESULT result = catch_bad_alloc([&] { return start(plugins.view()); });
    const std::scoped_lock guard(lock_);
    return init_result_ = result;
}

HRESULT CDownloadLib::start(std::string_view plugins) {
    register_built_in_services();
    plugins_.set_table(plugins.empty() ? read_plugin_table(*setting_, *stat_data_)
                                       : parse_plugin_list(plugins));
    framework_ = load_plugin_library(read_framework_entry(*setting_));
    if (!framework_) {
        platform::write_debug_text("the framework cannot be loaded: error " +
                                   std::to_string(platform::last_error()));
        return E_FAIL;
    }
    start_tick_ = platform::tick();
    const HRESULT loaded = framework_->Load(this);
    if (failed(loaded)) return loaded;
    if (!frame_) return E_FAIL; // OnFrameStart would never be called
    state_.wait(state::starting);
    notify(&IDownloadLibEvents::OnInit);
    return S_OK;
}

HRESULT CDownloadLib::Uninit() {
    {
        const std::scoped_lock guard(lock_);
        if (inits_ == 0) return E_UNEXPECTED;
        if (--inits_ > 0) return S_OK;
        state_ = state::stopping;
    }
    notify(&IDownloadLibEvents::OnUninit);
    if (framework_) framework_->Unload(); // OnFrameStop unloads the plug-ins
    framework_ = {};
    unregister_built_in_services();
    catch_bad_alloc([&] { stat_data_->save(); }); // on failure the store's destructor saves
    state_ = state::stopped;
    platform::write_debug_text("★★★★★ Norvek Safely Unload. 3Q");
    return S_OK;
}

void CDownloadLib::register_built_in_services() {
    const auto language = make_object<CLanguageService>();
    RegisterObject(ILanguageService::iid, language.get());
    charset_analyser::instance().set_mlang(language.get());
    message_pool_.emplace();
    for (const guid& id : {ISetting::iid, IStatDat::iid, IStatDatEncrpyt::iid, IPeerConf::iid})
        RegisterObject(id, stores_.at(id).get());
    RegisterObject(IDownloadLibUtility::iid, make_object<CDownloadLibUtility>().get());
    global_export_ = make_object<CGlobalExportObject>(this);
    RegisterObject(IGlobalExportObject::iid, global_export_.get());
}

void CDownloadLib::unregister_built_in_services() {
    for (const guid& id : {ISetting::iid, IStatDat::iid, IStatDatEncrpyt::iid, IPeerConf::iid,
                           IDownloadLibUtility::iid, IGlobalExportObject::iid})
        UnregisterObject(id);
    global_export_ = nullptr;
    message_pool_.reset();
    charset_analyser::instance().release();
    UnregisterObject(ILanguageService::iid);
}

HRESULT CDownloadLib::RegisterObject(const guid& id, IUnknown* object) {
    if (!object) return E_INVALIDARG;
    com_ptr<IAsynFrame> frame;
    if (id == IAsynFrame::iid && failed(object->QueryInterface(id, frame.out_void()))) return E_NOINTERFACE;
    const std::scoped_lock guard(lock_);
    return catch_bad_alloc([&] {
        if (!services_.try_emplace(id, object).second) return E_UNEXPECTED;
        if (frame) attach_frame(std::move(frame));
        for (const user_limit& limit : {download_limit, upload_limit})
            if (id == limit.service) limit.apply_stored(*setting_service_, *object);
        notify(&IDownloadLibEvents::OnObjectRegistered, id, object);
        return S_OK;
    });
}

HRESULT CDownloadLib::UnregisterObject(const guid& id) {
    decltype(services_)::node_type service; // released after unlocking
    const std::scoped_lock guard(lock_);
    service = services_.extract(id);
    if (!service) return E_UNEXPECTED;
    notify(&IDownloadLibEvents::OnObjectUnregistered, id, service.mapped().get());
    if (id == IAsynFrame::iid) detach_frame();
    return S_OK;
}

HRESULT CDownloadLib::QueryRegisteredObject(const guid& id, void** out) {
    const std::scoped_lock guard(lock_);
    if (const auto store = stores_.find(id); store != stores_.end())
        return store->second->QueryInterface(id, out);
    const auto service = services_.find(id);
    if (service == services_.end()) return E_NOINTERFACE;
    return service->second->QueryInterface(id == SID_DownloadSpeedLimit ? ISpeedLimit::iid : id, out);
}

HRESULT CDownloadLib::QueryObject(const guid& id, void** out) {
    if (succeeded(QueryRegisteredObject(id, out))) return S_OK;
    return catch_bad_alloc([&] {
        const auto library = plugins_.find_provider(id);
        if (!library) return E_NOINTERFACE;
        plugins_.load(*library);
        return QueryRegisteredObject(id, out);
    });
}

HRESULT CDownloadLib::CreateObject(const guid& class_id, const guid& id, void** out) {
    return catch_bad_alloc([&] {
        if (class_id == CLSID_ConnectInfo)
            return com_ptr<CConnectInfo>::attach(new CConnectInfo)->QueryInterface(id, out);
        if (class_id == CLSID_ZuData && id == IZuData::iid)
            return com_ptr<CZuData>::attach(new CZuData)->QueryInterface(id, out);
        return E_FAIL;
    });
}

HRESULT CDownloadLib::LoadPlugin(tagSTRING library, guid class_id) {
    return catch_bad_alloc([&] {
        const std::string name(library.view());
        const HRESULT known = plugins_.add(name, class_id);
        return succeeded(known) ? plugins_.load(name) : known;
    });
}

HRESULT CDownloadLib::UnloadPlugin(tagSTRING library) {
    return catch_bad_alloc([&] { return plugins_.unload(std::string(library.view())); });
}

HRESULT CDownloadLib::EnumPlugins(IStringArraySetter* names) {
    return catch_bad_alloc([&] {
        const std::vector<std::string> loaded = plugins_.loaded();
        return names->Set(plugin_support::STRING_ARRAY_EX(loaded));
    });
}

HRESULT CDownloadLib::SetAutoLoadDelay(tagSTRING library, std::int32_t milliseconds) {
    return catch_bad_alloc([&] { stat_data_->set_int(load_delay_section, library.view(), milliseconds); });
}

void CDownloadLib::attach_frame(com_ptr<IAsynFrame> frame) {
    frame_ = std::move(frame);
    frame_->AdviseFrameEvents(this);
    plugins_.set_frame(frame_);
    com_ptr<ISpeedLimit> downloads;
    if (succeeded(frame_->CreateSpeedLimit(downloads.out())))
        RegisterObject(SID_DownloadSpeedLimit, downloads.get());
}

void CDownloadLib::detach_frame() {
    UnregisterObject(SID_DownloadSpeedLimit);
    plugins_.set_frame(nullptr);
    frame_->UnadviseFrameEvents(this);
    frame_ = nullptr;
}

HRESULT CDownloadLib::OnFrameStart() {
    vorhelm_assert(frame_);
    setting_service_->set_frame(frame_);
    global_export_->set_frame(frame_);
    frame_->SetTimer(this, delayed_loads, 1000, true);
    frame_->SetTimer(this, statistics_save, 60'000, true);
    catch_bad_alloc([&] { plugins_.load_first(); });
    state_ = state::running;
    state_.notify_all();
    return S_OK;
}

HRESULT CDownloadLib::OnFrameStop() {
    vorhelm_assert(frame_);
    frame_->KillTimers(this);
    plugins_.unload_all();
    setting_service_->set_frame(nullptr);
    global_export_->set_frame(nullptr);
    return S_OK;
}

HRESULT CDownloadLib::OnTimer(std::uint32_t timer_id) {
    return catch_bad_alloc([&] {
        if (timer_id == delayed_loads) plugins_.load_due(platform::tick() - start_tick_);
        if (timer_id == statistics_save) stat_data_->save();
    });
}

} // namespace pindrel
