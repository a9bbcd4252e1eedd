#include "sync_engine/transfer/download/download_task.h"

#include "interfaces/tasks/p2sp_events.h"
#include "platform/threads/clock.h"
#include "plugin_support/base/assertion.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/url/url_codec.h"
#include "sync_engine/base/numbers.h"
#include "sync_engine/session/config/proxy_settings.h"

namespace halvesta {
namespace {

using plugin_support::STRING_EX;

constexpr std::uint32_t timer_speed = 207;
constexpr std::uint32_t speed_slot = 200; // milliseconds
constexpr std::uint32_t speed_slots = 25;
constexpr std::uint32_t check_period = 30'000;

constexpr auto keep_given_name = static_cast<std::int32_t>(0x80000030); // a naming policy

std::string escape_ampersands(std::string text) {
    for (std::size_t at = 0; (at = text.find('&', at)) != text.npos;) text.replace(at, 1, "%26");
    return text;
}

std::string build_url(const download_request& request) {
    return plugin_support::url_encode_keep_escapes(
        request.base_url + "gcid=" + hex_encode(request.content_id) +
        "&fn=" + escape_ampersands(platform::to_utf8(request.file_name)) +
        "&userid=" + std::to_string(request.user_id) + "&sessionid=" + hex_encode(request.session_id));
}

} // namespace

// Takes the events of all the service's tasks to one download_task. The service may hold it longer than that
// task exists.
class download_task::event_sink final : public platform::com_object<IP2spEvents> {
public:
    explicit event_sink(download_task& task) : task_(&task) {}

    void detach() { task_ = nullptr; }

private:
    HRESULT OnTaskStarted(IP2spTask*) override { return S_OK; }
    HRESULT OnTaskEvent(IP2spTask* task, std::int32_t type) override {
        return platform::catch_bad_alloc([&] {
            if (task_) task_->on_service_event(task, type);
        });
    }

    download_task* task_;
};

download_task::download_task(download_request request, download_listener& listener)
    : request_(std::move(request)), url_(build_url(request_)), listener_(listener),
      speed_(speed_slots, speed_slot) {}

download_task::~download_task() {
    if (!sink_) return;
    sink_->detach();
    service_->Unadvise(sink_.get());
    if (is_running_) service_task_->StopAsync();
}

bool download_task::start() {
    vorhelm_assert(!service_);
    service_ = plugin_support::query_service<IP2sp>();
    if (!service_) return false;
    service_task_ = create_service_task();
    if (!service_task_) return false;
    configure_service_task();
    sink_ = platform::make_object<event_sink>(*this);
    if (failed(service_->Advise(sink_.get())) || service_task_->Start() != S_OK) return false;

    is_running_ = true;
    last_check_ = platform::tick();
    last_downloaded_ = read_info().downloaded_bytes;
    set_timer(timer_speed, speed_slot, true);
    return true;
}

// Returns null if the service refuses.
com_ptr<IP2spTask2> download_task::create_service_task() const {
    const std::string path = request_.target.utf8();
    const std::string_view name = std::string_view(path).substr(path.find_last_of("\\/") + 1);
    const STRING_EX folder(std::string_view(path).substr(0, path.size() - name.size()));
    com_ptr<IP2spTask> created;
    const bool is_continued =
        service_->CheckTaskFiles(STRING_EX(path)) == S_OK &&
        succeeded(service_->ContinueTask(STRING_EX(url_), {}, {}, folder, STRING_EX(name), created.out()));
    if (!is_continued &&
        failed(service_->CreateTask(STRING_EX(url_), {}, {}, folder, STRING_EX(name), created.out())))
        return nullptr;
    return created.as<IP2spTask2>();
}

void download_task::configure_service_task() const {
    if (request_.proxy.proxy_type != plugin_support::NO_PROXY) {
        proxy_record proxy{};
        write_proxy_record(request_.proxy, proxy);
        for (const auto protocol : {plugin_support::protocol_http, plugin_support::protocol_https})
            service_task_->SetProxy(protocol, &proxy);
    }
    service_task_->SetNamingPolicy(keep_given_name);
    service_task_->SetMode(IP2spTask::origin_only);
    service_task_->SetModeValue(1, 1);
    service_task_->SetNameFromSources(0);
}

task_info download_task::read_info() const {
    task_info info{};
    if (service_task_) service_task_->GetTaskInfo(&info);
    return info;
}

bool download_task::check_alive() {
    if (!is_running_) return false;
    const std::uint32_t now = platform::tick();
    if (now - last_check_ <= check_period) return true;
    last_check_ = now;
    const task_info info = read_info();
    // A server need not tell the size; it is 0 then.
    if (info.file_size != 0 && info.downloaded_bytes == info.file_size) return true;
    return info.received_bytes > std::exchange(last_received_, info.received_bytes);
}

download_figures download_task::figures() {
    return {request_.size, read_info().downloaded_bytes, is_running_ ? speed_.get_speed() : 0};
}

plugin_support::url_record download_task::url() const {
    plugin_support::url_record parsed;
    parse_url(url_, parsed);
    return parsed;
}

void download_task::on_timeout(std::uint32_t) {
    const std::uint64_t downloaded = read_info().downloaded_bytes;
    // It shrinks when the service starts the file over.
    if (downloaded > last_downloaded_)
        speed_.add_bytes(static_cast<std::uint32_t>(downloaded - last_downloaded_));
    last_downloaded_ = downloaded;
}

void download_task::on_service_event(const IP2spTask* task, std::int32_t type) {
    if (task != service_task_.get()) return;
    is_running_ = false;
    kill_timers();
    if (type == EXIT_STOPPED) return;

    download_result result{.is_complete = type == EXIT_COMPLETED};
    if (!result.is_complete) service_task_->GetResultCode(&result.error);
    std::string path;
    plugin_support::CStringSetter setter(&path);
    service_task_->GetFilePath(&setter);
    result.path = file_path::from_utf8(path);
    listener_.on_download_ended(*this, result);
}

} // namespace halvesta
