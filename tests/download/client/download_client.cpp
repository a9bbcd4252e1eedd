/*
 * Drives the download service of a host and records how its tasks fare. The constructor loads the
 * plug-ins and attaches a listener, whose history is kept by task address under one mutex. A task
 * passes through adopt, which clears the history of its address, before it is started; the waiting
 * methods then block until the listener has recorded enough ends.
 */
#include "download/client/download_client.h"

#include "interfaces/frame/proxy_record.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/text/hex.h"
#include "plugin_support/url/url_record.h"

#include <condition_variable>
#include <map>
#include <stdexcept>

namespace ferrant {
namespace {

using plugin_support::STRING_EX;

constexpr guid dispatcher_class = "{8AE4BCC0-7638-4767-B1B5-C9EC6FE86AF5}"_guid;
constexpr guid download_manager_class = "{F2D97D87-6BDB-4471-B1DA-732982928EDD}"_guid;

// The getter's own result is not looked at. The text stays empty unless the getter sets it.
std::string text_of(IP2spTask& task, HRESULT (IP2spTask::*getter)(IStringSetter*)) {
    std::string text;
    plugin_support::CStringSetter setter(&text);
    (task.*getter)(&setter);
    return text;
}

// The conversion is given a pointer without a length, so an empty id must not reach it.
std::string hex(const std::string& id) {
    return id.empty()
               ? ""
               : plugin_support::bytes20_to_hex_lower(reinterpret_cast<const std::uint8_t*>(id.data()));
}

} // namespace

class download_client::listener final : public platform::com_object<IP2spEvents> {
public:
    struct history {
        std::size_t starts = 0;
        std::vector<std::int32_t> ends;
    };

    explicit listener(download_client& client) : client_(client) {}

    HRESULT OnTaskStarted(IP2spTask* task) override {
        // The callback runs before the lock is taken. The mutex is not recursive, so a callback
        // that asks the client for its counts would otherwise block itself.
        if (client_.on_started) client_.on_started(*task);
        const std::scoped_lock guard(lock);
        ++tasks[task].starts;
        return S_OK;
    }
    HRESULT OnTaskEvent(IP2spTask* task, std::int32_t type) override {
        if (client_.on_ended) client_.on_ended(*task, type);
        const std::scoped_lock guard(lock);
        tasks[task].ends.push_back(type);
        // Threads may wait for different tasks on this one condition, so all are woken and each
        // checks its own count.
        ended.notify_all();
        return S_OK;
    }

    std::mutex lock;
    std::condition_variable ended;
    // The address serves as a key and is not followed, which is why the history can be asked for
    // after the task is gone.
    std::map<const IP2spTask*, history> tasks;

private:
    download_client& client_;
};

download_client::download_client(const std::vector<setting_value>& settings,
                                 com_ptr<IDownloadLibPlugin> own_manager)
    : host_(std::in_place, settings), listener_(platform::make_object<listener>(*this)) {
    host()->LoadPlugin(STRING_EX("Wendle.dll"), dispatcher_class);
    if (own_manager)
        host().load(std::move(own_manager));
    else
        host()->LoadPlugin(STRING_EX("Ferrant.dll"), download_manager_class);
    // The results of the loads are not checked; what decides is whether the service can be had.
    // Advise comes after the throw, because the destructor does not run for a client that was not
    // fully built.
    if (failed(host()->QueryObject(IP2sp::iid, service_.out_void())))
        throw std::runtime_error("there is no download service");
    service_->Advise(listener_.get());
}

download_client::~download_client() {
    // The listener refers to this client, so it is detached before anything is torn down. The
    // service is released before its host ends; if end_host was called earlier, the last step does
    // nothing.
    service_->Unadvise(listener_.get());
    service_ = nullptr;
    end_host();
}

com_ptr<IP2spTask6> download_client::open(const download_order& order) {
    const STRING_EX url(order.url), folder(order.folder), name(order.name);
    com_ptr<IP2spTask> created;
    // Continuing is only tried if the files pass the check. If it yields no task, the order falls
    // through to CreateTask.
    if (service_->CheckTaskFiles(STRING_EX(order.folder + order.name)) == S_OK)
        service_->ContinueTask(url, {}, {}, folder, name, created.out());
    if (!created && failed(service_->CreateTask(url, {}, {}, folder, name, created.out()))) return nullptr;
    const com_ptr<IP2spTask6> task = adopt(created.get());
    if (proxy_record proxy{};
        order.proxy.proxy_type != plugin_support::NO_PROXY && order.proxy.to_record(proxy)) {
        using namespace plugin_support;
        for (const int protocol : {protocol_http, protocol_https, protocol_ftp, protocol_ftps})
            task->SetProxy(protocol, &proxy);
    }
    if (order.as_sync_engine) {
        task->SetNamingPolicy(static_cast<std::int32_t>(0x80000030));
        // The searches flag counts only in this branch; other tasks keep their default mode.
        if (!order.searches) task->SetMode(IP2spTask::origin_only);
        task->SetModeValue(1, 1);
        task->SetNameFromSources(0);
    }
    return task;
}

// Must come before the task starts: a start or an end recorded earlier would be erased here.
com_ptr<IP2spTask6> download_client::adopt(IP2spTask* task) {
    const com_ptr<IP2spTask6> newest = com_ptr<IP2spTask>(task).as<IP2spTask6>();
    const std::scoped_lock guard(listener_->lock);
    listener_->tasks.erase(task); // an earlier task may have had this address
    return newest;
}

std::int32_t download_client::wait_for_end(const IP2spTask* task, std::size_t run) {
    std::unique_lock lock(listener_->lock);
    // The reference stays valid during the wait, since a std::map does not move its entries when
    // others are added. Adopting a task at the same address meanwhile would end it.
    const std::vector<std::int32_t>& ends = listener_->tasks[task].ends;
    // Runs count from 1: for run 2 this waits until two ends are recorded and returns ends[1]. An
    // end that came before the call is found at once.
    listener_->ended.wait(lock, [&] { return ends.size() >= run; });
    return ends[run - 1];
}

std::int32_t download_client::run(const com_ptr<IP2spTask6>& task) {
    if (!task || task->Start() != S_OK) throw std::runtime_error("the task does not start");
    return wait_for_end(task.get());
}

std::size_t download_client::starts(const IP2spTask* task) const {
    const std::scoped_lock guard(listener_->lock);
    // A task that is not known gets an empty entry here and so counts 0 starts.
    return listener_->tasks[task].starts;
}

std::vector<std::int32_t> download_client::ends(const IP2spTask* task) const {
    const std::scoped_lock guard(listener_->lock);
    return listener_->tasks[task].ends;
}

task_info info_of(IP2spTask& task) {
    // Zeroed first, so a field that the task does not fill reads as 0.
    task_info info{};
    task.GetTaskInfo(&info);
    return info;
}

std::int32_t result_code_of(IP2spTask& task) {
    std::int32_t code = 0;
    task.GetResultCode(&code);
    return code;
}

std::string path_of(IP2spTask& task) {
    return text_of(task, &IP2spTask::GetFilePath);
}

std::string cid_of(IP2spTask& task) {
    return hex(text_of(task, &IP2spTask::GetCid));
}

std::string gcid_of(IP2spTask& task) {
    return hex(text_of(task, &IP2spTask::GetGcid));
}

} // namespace ferrant
