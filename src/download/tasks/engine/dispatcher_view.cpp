#include "download/tasks/engine/dispatcher_view.h"

#include "download/pipes/url_for_log.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/com/string_setter.h"

namespace ferrant {
namespace {

using platform::catch_bad_alloc;
using plugin_support::return_string;

HRESULT return_id(const content_id& id, IStringSetter* setter) {
    return setter->Set(sizeof id, reinterpret_cast<const char*>(id.data()));
}

} // namespace

HRESULT dispatcher_view::GetTaskType(std::int32_t* type) {
    *type = ORDINARY_TASK;
    return S_OK;
}

// The dispatcher wants it for its reports.
HRESULT dispatcher_view::GetUrl(IStringSetter* url) {
    return catch_bad_alloc(
        [&] { return return_string(task_ ? url_for_log(task_->info.url_text.get()) : "", url); });
}

HRESULT dispatcher_view::GetCid(IStringSetter* cid) {
    return task_ && task_->info.is_tcid_ok ? return_id(task_->info.cid, cid) : S_FALSE;
}

HRESULT dispatcher_view::GetGcid(IStringSetter* gcid) {
    return task_ && task_->info.is_gcid_ok ? return_id(task_->info.gcid, gcid) : S_FALSE;
}

HRESULT dispatcher_view::GetFilePath(IStringSetter* path) {
    return catch_bad_alloc(
        [&] { return return_string(task_ ? task_->info.file_info_ptr()->get_full_path() : "", path); });
}

// The dispatcher's figures are those of sub-tasks, and leave out the origin.
HRESULT dispatcher_view::GetSourceStatistics(source_statistics* statistics) {
    if (!plugin_support::module_frame || plugin_support::module_frame->IsInAsynFrameThread() != S_OK)
        return E_FAIL;
    *statistics = {};
    return S_OK;
}

HRESULT dispatcher_view::GetCdnThreshold(std::int32_t* threshold) {
    *threshold = 0; // only the hub names one
    return S_OK;
}

HRESULT dispatcher_view::CheckCorrectPipe(std::uint64_t, std::uint64_t, IDataPipe*, std::int32_t* allowed) {
    *allowed = 0;
    return S_FALSE;
}

HRESULT dispatcher_view::GetPriorityRanges(IRangesSetter* setter) {
    return task_ ? task_->priority.GetPriorityRanges(setter) : setter->SetRanges(0, nullptr);
}

HRESULT dispatcher_view::GetUndownloadRanges(IRangesSetter* setter, std::uint64_t* file_size) {
    if (task_) return task_->missing.GetUndownloadRanges(setter, file_size);
    *file_size = 0;
    return setter->SetRanges(0, nullptr);
}

} // namespace ferrant
