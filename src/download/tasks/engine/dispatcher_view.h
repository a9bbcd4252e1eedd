/*
 * Gives the range dispatcher a reference-counted COM object through which it can query a run. The
 * object reaches the task only through one optional set of references, so a single reset cuts it
 * off while clients still hold it. Whoever owns the parts must detach the view before any of them
 * is destroyed.
 */
#pragma once

#include "download/tasks/correction/correct_error_manager.h"
#include "download/tasks/engine/run_sources.h"
#include "interfaces/dispatcher/priority_ranges_getter.h"
#include "interfaces/dispatcher/task_info_for_dispatcher.h"
#include "interfaces/dispatcher/undownload_ranges_getter.h"
#include "plugin_support/com/unknown_base.h"

#include <optional>

namespace ferrant {

// The four interfaces through which the dispatcher sees one run. A client that holds the dispatcher keeps
// them for longer than the task lives, so they only borrow from it, and report nothing once detached.
class dispatcher_view final
    : public plugin_support::counted<plugin_support::CUnknownMultiThread, ITaskInfoForDispatcher,
                                     IErrorCorrect, IPriorityRangesGetter, IUndownloadRangesGetter> {
public:
    // A view offers no way to exchange these references, so other parts need a new view.
    struct task_parts {
        const task_information& info;
        IPriorityRangesGetter& priority;
        IUndownloadRangesGetter& missing;
        const correct_error_manager& correction;
        const server_res_store& store;
        const run_sources& sources;
    };

    explicit dispatcher_view(task_parts task) : counted("dispatcher_view"), task_(task) {}

    // Nothing here locks task_, so this must not run at the same time as one of the methods below.
    void detach() { task_.reset(); }

    HRESULT GetTaskType(std::int32_t* type) override;
    HRESULT GetUrl(IStringSetter* url) override;
    HRESULT GetCid(IStringSetter* cid) override;
    HRESULT GetGcid(IStringSetter* gcid) override;
    HRESULT GetFilePath(IStringSetter* path) override;
    HRESULT GetSourceStatistics(source_statistics* statistics) override;
    HRESULT GetCdnThreshold(std::int32_t* threshold) override;

    HRESULT GetCorrectingRanges(IRangesSetter* setter) override;
    // S_OK goes with 1 in `allowed`, and S_FALSE with 0.
    HRESULT CheckCorrectPipe(std::uint64_t position, std::uint64_t length, IDataPipe* pipe,
                             std::int32_t* allowed) override;
    HRESULT GetCorrectProcessInfo(std::uint64_t position, std::uint64_t length,
                                  ICorrectProcessInfoSetter* setter) override;

    HRESULT GetPriorityRanges(IRangesSetter* setter) override;
    // A size of 0 means that it is not known, or that the view is detached.
    HRESULT GetUndownloadRanges(IRangesSetter* setter, std::uint64_t* file_size) override;

private:
    std::optional<task_parts> task_;
};

} // namespace ferrant
