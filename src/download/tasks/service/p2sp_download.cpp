#include "download/tasks/service/p2sp_download.h"

#include "download/tasks/data_file/download_files.h"
#include "download/tasks/service/task_files.h"
#include "platform/debug_text.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/files/temp_filename.h"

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

} // namespace

void* CP2spDownload::find_other_interface(const guid& id) {
    return id == IP2sp::iid ? static_cast<IP2sp*>(this) : nullptr;
}

void CP2spDownload::raise_task_started(IP2spTask* task) {
    const plugin_support::scoped_lock guard(CUnknownMultiThread::lock_);
    raise(&IP2spEvents::OnTaskStarted, task);
}

void CP2spDownload::raise_task_event(IP2spTask* task, std::int32_t type) {
    const plugin_support::scoped_lock guard(CUnknownMultiThread::lock_);
    raise(&IP2spEvents::OnTaskEvent, task, type);
}

HRESULT CP2spDownload::CreateTask(tagSTRING, tagSTRING, tagSTRING, tagSTRING, tagSTRING, IP2spTask**) {
    return E_NOTIMPL;
}

HRESULT CP2spDownload::ContinueTask(tagSTRING, tagSTRING, tagSTRING, tagSTRING, tagSTRING, IP2spTask**) {
    return E_NOTIMPL;
}

HRESULT CP2spDownload::CreatePreTask(tagSTRING, tagSTRING, IP2spTask**) {
    return E_NOTIMPL;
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
    if (!url.data) return E_INVALIDARG;
    return with_task_files(path, E_FAIL, [&](const std::string& found) {
        write_task_urls(found, {std::string(url.view()), std::string(referrer.data ? referrer.view() : "")});
        return S_OK;
    });
}

HRESULT CP2spDownload::DeleteTaskFiles(tagSTRING path) {
    return with_task_files(path, E_FAIL,
                           [](const std::string& found) { return delete_task_files(found) ? S_OK : E_FAIL; });
}

} // namespace ferrant
