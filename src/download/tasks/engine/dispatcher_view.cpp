/*
 * Answers the dispatcher's questions about one run by reading the borrowed task parts at the
 * moment of the call. Once they are detached, the methods that need them fall back to an empty
 * text, S_FALSE, zeros or an empty list, so a client can go on asking. Ids, texts and ranges leave
 * through setter interfaces. Work that may allocate runs inside catch_bad_alloc, because a C++
 * exception must not cross a COM boundary.
 */
#include "download/tasks/engine/dispatcher_view.h"

#include "download/tasks/engine/task_figures.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/ranges/list_setters.h"
#include "plugin_support/url/url_for_log.h"

namespace ferrant {
namespace {

using platform::catch_bad_alloc;
using plugin_support::CRangesSetter;
using plugin_support::return_string;
using plugin_support::url_for_log;

// Passes the raw bytes of the id, with the size of the object as length, so the receiver gets
// neither hex text nor a terminator.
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
    // With S_FALSE the setter is never called, so a caller has to check for S_OK before it uses
    // the id.
    return task_ && task_->info.is_tcid_ok ? return_id(task_->info.cid, cid) : S_FALSE;
}

HRESULT dispatcher_view::GetGcid(IStringSetter* gcid) {
    return task_ && task_->info.is_gcid_ok ? return_id(task_->info.gcid, gcid) : S_FALSE;
}

HRESULT dispatcher_view::GetFilePath(IStringSetter* path) {
    return catch_bad_alloc(
        [&] { return return_string(task_ ? task_->info.file_info_ptr()->get_full_path() : "", path); });
}

// Without mirrors, the origin does not count either.
HRESULT dispatcher_view::GetSourceStatistics(source_statistics* statistics) {
    // The figures below are read without a lock, so any other thread gets E_FAIL and its structure
    // stays unwritten.
    if (!plugin_support::module_frame || plugin_support::module_frame->IsInAsynFrameThread() != S_OK)
        return E_FAIL;
    *statistics = {};
    if (!task_) return S_OK;
    const source_modules& modules = task_->sources.modules();
    if (modules.part(ITask::peer_module)) *statistics = modules.peer_statistics();
    // The peer figures go in as an argument and must have been read first. Without a sub task they
    // are returned alone, or zeros if there is no peer module either.
    if (task_->sources.sub_task()) *statistics = get_source_statistics(task_->store, *statistics);
    return S_OK;
}

HRESULT dispatcher_view::GetCdnThreshold(std::int32_t* threshold) {
    *threshold = task_ ? task_->info.cdn_threshold : 0;
    return S_OK;
}

HRESULT dispatcher_view::GetCorrectingRanges(IRangesSetter* setter) {
    return catch_bad_alloc([&] {
        const range_list blocks = task_ ? task_->correction.get_correcting_ranges() : range_list();
        const tagRANGE_ARRAY array = plugin_support::range_vector_to_array(blocks);
        return setter->SetRanges(array.count, array.items);
    });
}

HRESULT dispatcher_view::CheckCorrectPipe(std::uint64_t position, std::uint64_t length, IDataPipe* pipe,
                                          std::int32_t* allowed) {
    *allowed = 0;
    // The answer is already 0 here, so running out of memory during the check reads as a refusal.
    // A detached view and a null pipe are refused before the correction is asked.
    return catch_bad_alloc([&] {
        *allowed = task_ && pipe && task_->correction.may_correct({position, length}, *pipe);
        return *allowed ? S_OK : S_FALSE;
    });
}

HRESULT dispatcher_view::GetCorrectProcessInfo(std::uint64_t position, std::uint64_t length,
                                               ICorrectProcessInfoSetter* setter) {
    return catch_bad_alloc([&] {
        if (!task_) return;
        // Calls the setter once for each URL, and not at all if no URL has ranges to report.
        for (const auto& [url, ranges] : task_->correction.get_correct_process_info({position, length})) {
            const tagRANGE_ARRAY array = plugin_support::range_queue_to_array(ranges);
            setter->AddInfo(plugin_support::STRING_EX(url), array.count, array.items);
        }
    });
}

HRESULT dispatcher_view::GetPriorityRanges(IRangesSetter* setter) {
    return task_ ? task_->priority.GetPriorityRanges(setter) : setter->SetRanges(0, nullptr);
}

// Before the download has a folder, only the first part and what is wanted early count as missing.
HRESULT dispatcher_view::GetUndownloadRanges(IRangesSetter* setter, std::uint64_t* file_size) {
    *file_size = 0;
    if (!task_) return setter->SetRanges(0, nullptr);
    if (!task_->info.file_info_ptr()->get_folder().empty())
        return task_->missing.GetUndownloadRanges(setter, file_size);
    // Cuts the missing ranges down to the wanted ones. If a file of 1000 bytes is wholly missing,
    // {600, 50} has priority and the first part were 100 bytes long, the setter would get {0, 100}
    // and {600, 50}.
    return catch_bad_alloc([&] {
        range_queue missing, wanted;
        CRangesSetter missing_setter(&missing), wanted_setter(&wanted);
        task_->missing.GetUndownloadRanges(&missing_setter, file_size);
        task_->priority.GetPriorityRanges(&wanted_setter);
        wanted.add_range({0, first_part_length});
        if (*file_size != 0) missing.intersect(wanted); // else a pipe asks for all, to learn the size
        const tagRANGE_ARRAY array = plugin_support::range_queue_to_array(missing);
        return setter->SetRanges(array.count, array.items);
    });
}

} // namespace ferrant
