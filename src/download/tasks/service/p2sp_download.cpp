#include "download/tasks/service/p2sp_download.h"

#include "download/tasks/progress/cfg_format.h"
#include "download/tasks/progress/left_files.h"
#include "download/tasks/service/task_files.h"
#include "download/tasks/sub_task/p2sp_sub_task.h"
#include "download/tasks/task/p2sp_task_shell.h"
#include "platform/debug_text.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/files/files.h"
#include "plugin_support/files/temp_filename.h"
#include "plugin_support/url/url_record.h"

#include <algorithm>

namespace ferrant {
namespace {

using platform::catch_bad_alloc;
using plugin_support::return_string;

// Runs the action with the path of a task's files. Returns its result, `missing` if there are none, or E_FAIL
// if the progress file cannot be used.
template <class Action>
HRESULT with_task_files(tagSTRING path, HRESULT missing, const Action& action) {
    if (!path.data) return E_INVALIDARG;
    return catch_bad_alloc([&] {
        try {
            const std::optional<std::string> found = find_task_files(path.view());
            return found ? action(*found) : missing;
        } catch (const std::runtime_error& failure) {
            platform::write_debug_text("cannot use the progress file of " + std::string(path.view()) + ": " +
                                       failure.what());
            return E_FAIL;
        }
    });
}

std::shared_ptr<sub_task_parameters> make_parameters(IUnknown* channel, IDispatcherBridge* dispatcher,
                                                     IDataOutput* output, IUnknown* peer_context,
                                                     std::int32_t flag, std::int32_t mode,
                                                     std::int32_t uses_issue_hub) {
    auto parameters = std::make_shared<sub_task_parameters>();
    parameters->channel = task_event_channel(com_ptr(channel).as<IConnectInfo>().get());
    parameters->dispatcher = dispatcher;
    parameters->output = output;
    parameters->peer_context = peer_context;
    parameters->peer_flag = flag;
    parameters->mode = mode;
    parameters->uses_issue_hub = uses_issue_hub != 0;
    return parameters;
}

} // namespace

void* CP2spDownload::find_other_interface(const guid& id) {
    return id == IP2sp::iid ? static_cast<IP2sp*>(this) : nullptr;
}

void CP2spDownload::shut_down() {
    gate_->close();
    events_->release_sinks();
}

HRESULT CP2spDownload::CreateTask(tagSTRING url, tagSTRING referrer, tagSTRING task_text, tagSTRING folder,
                                  tagSTRING name, IP2spTask** task) {
    return catch_bad_alloc([&] {
        const std::optional<task_provider> provider = find_provider(url.view());
        if (!provider) return E_FAIL;
        if (folder.length == 0) return E_INVALIDARG;
        return create_shell(*provider, make_request(task_kind::fresh, url, referrer, task_text, folder, name),
                            task);
    });
}

HRESULT CP2spDownload::CreatePreTask(tagSTRING url, tagSTRING referrer, IP2spTask** task) {
    return catch_bad_alloc([&] {
        const std::optional<task_provider> provider = find_provider(url.view());
        return provider ? create_shell(*provider, make_request(task_kind::pre_download, url, referrer), task)
                        : E_FAIL;
    });
}

HRESULT CP2spDownload::ContinueTask(tagSTRING url, tagSTRING referrer, tagSTRING task_text, tagSTRING folder,
                                    tagSTRING name, IP2spTask** task) {
    return catch_bad_alloc([&] {
        const task_request request =
            make_request(task_kind::continued, url, referrer, task_text, folder, name);
        return with_task_files(plugin_support::STRING_EX(request.folder + request.name), E_FAIL,
                               [&](const std::string& path) { return continue_task(path, request, task); });
    });
}

// The files decide who continues them: only the media module keeps its data in a folder. If the URL is of the
// other kind, the task has been switched, and the progress file has the URL that it was switched to.
HRESULT CP2spDownload::continue_task(const std::string& path, task_request request, IP2spTask** task) {
    const std::optional<task_provider> url_provider = find_provider(request.url);
    if (!has_task_data(path) || !url_provider) return E_FAIL;
    if (request.folder.empty() || request.name.empty()) return E_INVALIDARG;
    const task_provider provider = plugin_support::is_directory(plugin_support::data_file_name(path))
                                       ? task_provider::media_module
                                       : task_provider::download_manager;
    if (provider != url_provider) request.url = read_task_urls(path).url;
    if (provider == task_provider::download_manager) {
        if (plugin_support::url_record parsed; !parse_url(request.url, parsed)) return E_INVALIDARG;
        if (!find_provider(request.url)) return E_FAIL;
    }
    return create_shell(provider, request, task);
}

HRESULT CP2spDownload::create_shell(task_provider provider, const task_request& request, IP2spTask** task) {
    if (!task) return E_POINTER;
    com_ptr<IP2spTask5> inner = create_inner_task(gate_, provider, request);
    if (!inner) return E_FAIL;
    *task = new CP2spTaskShell(gate_, events_, request.kind, std::move(inner));
    return S_OK;
}

HRESULT CP2spDownload::CreateSubTaskByCid(tagSTRING cid, tagSTRING gcid, std::uint64_t start,
                                          std::uint64_t size, IUnknown* channel,
                                          IDispatcherBridge* dispatcher, IDataOutput* output,
                                          IUnknown* peer_context, std::int32_t flag, std::int32_t mode,
                                          std::int32_t uses_issue_hub, IP2spSubTask** sub_task) {
    return catch_bad_alloc([&] {
        const auto parameters =
            make_parameters(channel, dispatcher, output, peer_context, flag, mode, uses_issue_hub);
        parameters->cid = read_content_id(cid);
        parameters->gcid = read_content_id(gcid);
        parameters->start = start;
        parameters->size = size;
        return create_sub_task(parameters, sub_task);
    });
}

HRESULT CP2spDownload::CreateSubTaskByUrl(tagSTRING url, tagSTRING referrer, tagSTRING name,
                                          IUnknown* channel, IDispatcherBridge* dispatcher,
                                          IDataOutput* output, IUnknown* peer_context, std::int32_t flag,
                                          std::int32_t mode, std::int32_t uses_issue_hub,
                                          IP2spSubTask** sub_task) {
    return CreateSubTaskByUrl2(url, referrer, name, channel, dispatcher, output, peer_context, flag, mode,
                               uses_issue_hub, 0, sub_task);
}

// The name has no use: a sub-task makes no file.
HRESULT CP2spDownload::CreateSubTaskByUrl2(tagSTRING url, tagSTRING referrer, tagSTRING, IUnknown* channel,
                                           IDispatcherBridge* dispatcher, IDataOutput* output,
                                           IUnknown* peer_context, std::int32_t flag, std::int32_t mode,
                                           std::int32_t uses_issue_hub, std::uint64_t size,
                                           IP2spSubTask** sub_task) {
    return catch_bad_alloc([&] {
        const auto parameters =
            make_parameters(channel, dispatcher, output, peer_context, flag, mode, uses_issue_hub);
        if (find_provider(url.view()) != task_provider::download_manager) return E_FAIL;
        parse_url(url.view(), parameters->url);
        parse_url(referrer.view(), parameters->referrer);
        parameters->size = size;
        return create_sub_task(parameters, sub_task);
    });
}

HRESULT CP2spDownload::create_sub_task(const std::shared_ptr<sub_task_parameters>& parameters,
                                       IP2spSubTask** sub_task) {
    if (!sub_task) return E_POINTER;
    if (!parameters->dispatcher || !parameters->output) return E_INVALIDARG;
    return gate_->call([&] {
        if (!gate_->is_open()) return E_FAIL;
        *sub_task = new CP2spSubTask(gate_, parameters);
        return S_OK;
    });
}

HRESULT CP2spDownload::CheckTaskFiles(tagSTRING path) {
    return with_task_files(path, S_FALSE,
                           [](const std::string& found) { return has_task_data(found) ? S_OK : S_FALSE; });
}

HRESULT CP2spDownload::GetNameWithoutTempSuffix(tagSTRING name, IStringSetter* result) {
    if (!result) return E_INVALIDARG;
    return catch_bad_alloc(
        [&] { return return_string(plugin_support::strip_temp_suffix(name.view()), result); });
}

HRESULT CP2spDownload::GetTaskUrls(tagSTRING path, IStringSetter* url, IStringSetter* referrer) {
    if (!url || !referrer) return E_INVALIDARG;
    return with_task_files(path, E_FAIL, [&](const std::string& found) {
        const task_urls urls = read_task_urls(found);
        if (urls.url.empty()) return E_FAIL;
        const HRESULT result = return_string(urls.url, url);
        return failed(result) ? result : return_string(urls.referrer, referrer);
    });
}

HRESULT CP2spDownload::SetTaskUrls(tagSTRING path, tagSTRING url, tagSTRING referrer) {
    const std::string_view new_referrer = referrer.data ? referrer.view() : "";
    if (!url.data || std::max(url.view().size(), new_referrer.size()) > max_text_length) return E_INVALIDARG;
    return with_task_files(path, E_FAIL, [&](const std::string& found) {
        write_task_urls(found, {std::string(url.view()), std::string(new_referrer)});
        return S_OK;
    });
}

HRESULT CP2spDownload::DeleteTaskFiles(tagSTRING path) {
    return with_task_files(path, E_FAIL, [](const std::string& found) {
        return delete_known_task_files(found) ? S_OK : E_FAIL;
    });
}

} // namespace ferrant
