#include "sync_engine/session/engine/halvesta_object.h"

#include "platform/com/bstr.h"
#include "platform/files/path.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/crypto/digest.h"
#include "plugin_support/files/paths.h"
#include "sync_engine/base/text.h"
#include "sync_engine/session/dispatcher/sync_dispatcher.h"

namespace halvesta {
namespace {

using platform::catch_bad_alloc;

std::u16string_view text_of(const char16_t* argument) {
    return argument ? argument : u"";
}

login_request make_login_request(const char16_t* name, const char16_t* password) {
    const std::string bytes = wide_to_utf8(text_of(password));
    std::array<std::uint8_t, 16> digest;
    plugin_support::md5_context md5;
    md5.update(bytes.data(), bytes.size());
    md5.final(digest);
    return {wide_to_utf8(text_of(name)), {digest.begin(), digest.end()}};
}

// Returns nothing for a name that would lead anywhere but into a folder of the base.
std::optional<file_path> account_folder(std::u16string_view base, std::u16string_view name) {
    if (!plugin_support::is_single_name(wide_to_utf8(name))) return std::nullopt;
    const auto full_base = platform::full_path(wide_to_utf8(base));
    if (!full_base) return std::nullopt;
    return file_path::from_utf8(*full_base).append(name);
}

} // namespace

void CHalvesta::attach(sync_dispatcher& dispatcher, engine_stores& stores) {
    dispatcher_ = &dispatcher;
    calls_->set_frame(plugin_support::module_frame);
    stores_ = &stores;
}

// A direct call that waits for this thread does so through the host, which has dropped such requests by now.
void CHalvesta::detach() {
    stores_ = nullptr;
    calls_->set_frame(nullptr);
    dispatcher_ = nullptr;
    const std::unique_lock last_caller_has_left(stores_in_use_);
}

void* CHalvesta::find_other_interface(const guid& id) {
    return id == IHalvesta::iid || id == IHalvesta1::iid ? static_cast<IHalvesta2*>(this) : nullptr;
}

template <std::invocable<engine_stores&> Action>
HRESULT CHalvesta::direct(const Action& action) {
    if (!stores_) return S_FALSE; // without the lock, so that new callers cannot starve detach
    const std::shared_lock in_use(stores_in_use_);
    engine_stores* const stores = stores_;
    return stores ? catch_bad_alloc([&] { return action(*stores); }) : S_FALSE;
}

template <std::predicate<sync_dispatcher&> Action>
HRESULT CHalvesta::send(const Action& action) {
    return catch_bad_alloc([&] {
        const HRESULT result = calls_->call([&] { return action(*dispatcher_) ? S_OK : S_FALSE; });
        return result == S_OK ? S_OK : S_FALSE;
    });
}

template <std::invocable<sync_dispatcher&> Action>
HRESULT CHalvesta::post(Action action) {
    return catch_bad_alloc([&] {
        const auto queued = calls_->post([this, action = std::move(action)] {
            action(*dispatcher_);
            return S_OK;
        });
        return queued.valid() ? S_OK : S_FALSE;
    });
}

HRESULT CHalvesta::Register(const char16_t* name, const char16_t* password) {
    return catch_bad_alloc([&] {
        return post([request = make_login_request(name, password)](sync_dispatcher& engine) {
            engine.registration().start_register(request);
        });
    });
}

HRESULT CHalvesta::Login(const char16_t* name, const char16_t* password) {
    return catch_bad_alloc([&] { return post_login(make_login_request(name, password)); });
}

HRESULT CHalvesta::LoginWithDigest(std::uint32_t name_length, const char* name, std::uint32_t digest_length,
                                   const char* digest) {
    if ((name_length > 0 && !name) || (digest_length > 0 && !digest)) return E_POINTER;
    return catch_bad_alloc(
        [&] { return post_login({{name, name + name_length}, {digest, digest + digest_length}}); });
}

HRESULT CHalvesta::post_login(login_request request) {
    return post([request = std::move(request)](sync_dispatcher& engine) { engine.login(request); });
}

HRESULT CHalvesta::RequestAuthCode() {
    return post([](sync_dispatcher& engine) { engine.session().request_auth_code(); });
}

HRESULT CHalvesta::OpenAccountData(const char16_t* base, const char16_t* name) {
    return send([&](sync_dispatcher& engine) {
        const auto folder = account_folder(text_of(base), text_of(name));
        return folder && engine.open_account_data(*folder);
    });
}

HRESULT CHalvesta::CloseAccountData() {
    return send([&](sync_dispatcher&) {
        stores_.load()->database.close();
        return true;
    });
}

HRESULT CHalvesta::ResetSyncData() {
    return send([](sync_dispatcher& engine) { return engine.reset_sync_data(); });
}

HRESULT CHalvesta::GetAccount(IStringSetter* name, IStringSetter* digest) {
    return direct([&](engine_stores& stores) {
        if (!name || !digest) return E_POINTER;
        const std::optional<std::string> stored_digest = stores.database.get_upsec();
        plugin_support::return_string(stores.database.get_ua().value_or(""), name);
        plugin_support::return_string(stored_digest.value_or(""), digest);
        return stored_digest ? S_OK : S_FALSE;
    });
}

HRESULT CHalvesta::ForgetPassword() {
    return send([&](sync_dispatcher&) { return stores_.load()->database.set_upsec(""); });
}

HRESULT CHalvesta::SetSyncFolder(const char16_t* folder) {
    return catch_bad_alloc([&] {
        // A drive's root keeps its separator: "C:" alone is the current folder there.
        const file_path root = file_path(std::u16string(text_of(folder))).strip_trailing_separators();
        // On the frame thread it acts at once, because a following Start would overtake a queued call.
        const auto taken = calls_->start([this, root] {
            dispatcher_->account().set_sync_root(root);
            return S_OK;
        });
        return taken.valid() ? S_OK : S_FALSE;
    });
}

HRESULT CHalvesta::GetSyncFolder(char16_t** folder) {
    return direct([&](engine_stores& stores) {
        if (!folder) return E_POINTER;
        const std::optional<std::u16string> root = stores.database.get_norvek_path();
        if (!root) return S_FALSE;
        const platform::bstr copy = platform::make_bstr(*root);
        if (!copy) return E_OUTOFMEMORY;
        *folder = copy;
        return S_OK;
    });
}

HRESULT CHalvesta::Start() {
    return send([](sync_dispatcher& engine) {
        engine.start();
        return true;
    });
}

HRESULT CHalvesta::Pause() {
    return post([](sync_dispatcher& engine) { engine.pause(); });
}

HRESULT CHalvesta::Resume() {
    return post([](sync_dispatcher& engine) { engine.resume(); });
}

HRESULT CHalvesta::GetTransferList(const transfer_list** list) {
    return direct([&](engine_stores& stores) {
        if (!list) return E_POINTER;
        transfers_ = stores.preferences.get_transfer_list();
        *list = &transfers_;
        return S_OK;
    });
}

HRESULT CHalvesta::ReportStatistics(const statistics_holder* holder, std::int32_t flush) {
    return direct([&](engine_stores&) { // copying the record needs the host
        if (!holder) return E_POINTER;
        return post([record = plugin_support::zu_data(holder->record), flush](sync_dispatcher& engine) {
            engine.statistics().report_statistics(record, flush != 0);
        });
    });
}

HRESULT CHalvesta::SetProxy(const proxy_record* proxy, std::int32_t use_system) {
    return direct([&](engine_stores& stores) {
        if (!proxy) return E_POINTER;
        stores.proxy.apply(read_proxy_record(*proxy), use_system);
        return S_OK;
    });
}

HRESULT CHalvesta::GetProxy(proxy_record* proxy, std::int32_t* use_system) {
    return direct([&](engine_stores& stores) {
        if (!proxy) return E_POINTER;
        write_proxy_record(stores.proxy.load(use_system), *proxy);
        return S_OK;
    });
}

HRESULT CHalvesta::SetDownloadSpeedLimit(std::int32_t limit) {
    return post([limit](sync_dispatcher& engine) { engine.limits().set_download_speed_limit(limit, true); });
}

HRESULT CHalvesta::SetUploadSpeedLimit(std::int32_t limit) {
    return post([limit](sync_dispatcher& engine) { engine.limits().set_upload_speed_limit(limit, true); });
}

HRESULT CHalvesta::GetDownloadSpeedLimit(std::int32_t* limit) {
    return get_speed_limit(speed_limits::download_key, limit);
}

HRESULT CHalvesta::GetUploadSpeedLimit(std::int32_t* limit) {
    return get_speed_limit(speed_limits::upload_key, limit);
}

HRESULT CHalvesta::get_speed_limit(const char* key, std::int32_t* limit) {
    return direct([&](engine_stores& stores) {
        if (!limit) return E_POINTER;
        *limit = stores.preferences.get_int(key, no_speed_limit);
        return S_OK;
    });
}

} // namespace halvesta
