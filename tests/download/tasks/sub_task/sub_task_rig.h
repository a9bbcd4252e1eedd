// A sub-task between real servers, the real dispatcher, a played task and a played hub.
#pragma once

#include "download/hub/test_hub.h"
#include "download/player/running_host.h"
#include "download/tasks/service/p2sp_download.h"
#include "interfaces/dispatcher/error_correct.h"
#include "interfaces/dispatcher/priority_ranges_getter.h"
#include "interfaces/dispatcher/undownload_ranges_getter.h"
#include "peers/scripted_http_server.h"
#include "plugin_support/com/string_ex.h"

#include <gmock/gmock.h>

namespace ferrant {

using plugin_support::STRING_EX;

// The task whose file a sub-task helps to fetch. Its own sources bring nothing.
class played_caller final
    : public platform::com_object<IErrorCorrect, IPriorityRangesGetter, IUndownloadRangesGetter,
                                  ITaskInfoForDispatcher, IDataOutput> {
public:
    explicit played_caller(std::uint64_t size) : bytes(size, '-'), missing(range(0, size)) {}

    HRESULT GetUndownloadRanges(IRangesSetter* setter, std::uint64_t* size) override;
    HRESULT GetPriorityRanges(IRangesSetter* setter) override { return setter->SetRanges(0, nullptr); }
    HRESULT GetCorrectingRanges(IRangesSetter* setter) override { return setter->SetRanges(0, nullptr); }
    HRESULT CheckCorrectPipe(std::uint64_t, std::uint64_t, IDataPipe*, std::int32_t*) override {
        return E_NOTIMPL;
    }
    HRESULT GetCorrectProcessInfo(std::uint64_t, std::uint64_t, ICorrectProcessInfoSetter*) override {
        return E_NOTIMPL;
    }
    HRESULT GetTaskType(std::int32_t* type) override { return *type = ORDINARY_TASK, S_OK; }
    HRESULT GetUrl(IStringSetter*) override { return E_NOTIMPL; }
    HRESULT GetCid(IStringSetter*) override { return S_FALSE; }
    HRESULT GetGcid(IStringSetter*) override { return S_FALSE; }
    HRESULT GetFilePath(IStringSetter*) override { return E_NOTIMPL; }
    HRESULT GetSourceStatistics(source_statistics*) override { return E_NOTIMPL; }
    HRESULT GetCdnThreshold(std::int32_t*) override { return E_NOTIMPL; }

    HRESULT Advise(IDataOutputEvents*) override { return S_OK; }
    HRESULT Unadvise(IDataOutputEvents*) override { return S_OK; }
    HRESULT Write(std::uint64_t position, std::uint64_t length, const void* data, tagSTRING url) override;
    std::int32_t IsBlocked() override { return 0; }
    HRESULT GetPath(IStringSetter*) override { return E_NOTIMPL; }

    std::string bytes;
    range_queue missing;
};

// Notes each event as a word, and then lets the test act inside it.
class sub_task_sink final : public platform::com_object<IP2spSubTaskEvents> {
public:
    HRESULT OnSubTaskAdded(ISubTask*) override { return note("added"); }
    HRESULT OnSubTaskRemoved(ISubTask*) override { return note("removed"); }
    HRESULT OnQueryResult(std::uint32_t resources, std::uint64_t size, tagSTRING cid, tagSTRING gcid,
                          tagSTRING bcids, std::uint32_t bcid_count, std::uint32_t) override;
    HRESULT OnQueryFailed(std::int32_t kind) override { return note("failure-" + std::to_string(kind)); }
    HRESULT OnPipeFileSize(IDataPipe*, std::uint64_t size) override {
        return note("size=" + std::to_string(static_cast<std::int64_t>(size)));
    }
    HRESULT OnEvent8(std::int32_t, std::int32_t, std::int32_t, std::int32_t, std::int32_t) override {
        return E_NOTIMPL;
    }

    std::vector<std::string> story;
    std::function<void(const std::string& event)> on_event;

private:
    HRESULT note(const std::string& event);
};

class sub_task_test : public testing::Test {
protected:
    sub_task_test();
    ~sub_task_test() override;

    // Runs the action on the frame thread, as everything here needs.
    void run(const std::function<void()>& action) const { host_.run(action); }
    // Waits until the condition holds on the frame thread.
    void wait_until(const std::function<bool()>& condition) const { host_.wait_until(condition); }

    // Begins a task that lacks a whole file of this size.
    void play_caller(std::uint64_t size);
    // Each creates a sub-task of it, and listens to that.
    void create_by_cid(const hub_info& file, range part, std::int32_t mode = 0);
    void create_by_url(const std::string& url);
    HRESULT add_server(const std::string& url) const;

    const running_host host_;
    std::unique_ptr<test_hub> hub_;
    com_ptr<CP2spDownload> service_;
    com_ptr<played_caller> caller_;
    com_ptr<IDispatcherBridge> dispatcher_;
    com_ptr<sub_task_sink> sink_ = platform::make_object<sub_task_sink>();
    com_ptr<IP2spSubTask4> sub_task_;

private:
    void adopt(const com_ptr<IP2spSubTask>& created);
};

} // namespace ferrant
