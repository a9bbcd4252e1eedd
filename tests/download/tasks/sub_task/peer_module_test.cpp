// A sub-task beside the optional module that downloads from peers.
#include "download/tasks/content_ids/sample_file.h"
#include "download/tasks/sub_task/sub_task_rig.h"
#include "interfaces/tasks/peer_modules.h"

namespace ferrant {
namespace {

using testing::ElementsAre;

// Notes the calls that a sub-task makes to its peer part. It has one peer, which has brought 1000 bytes.
class played_peer_part final : public platform::com_object<IPeerSubTaskEx> {
public:
    HRESULT Start() override { return note("start"); }
    HRESULT Stop() override { return note("stop"); }
    HRESULT GetResourceCount(std::uint32_t* count) override { return *count = 1, S_OK; }
    HRESULT GetResourceInfo(std::uint32_t index, pipe_info* info) override {
        *info = {.state = 2, .received_bytes = 1000};
        return index == 0 ? S_OK : E_FAIL;
    }
    HRESULT RemoveResourceUrl(tagSTRING) override { return note("remove"); }
    HRESULT IsExhausted() override { return S_FALSE; }
    HRESULT GetSpeed(std::uint32_t* download, std::uint32_t* upload) override {
        *download = 500;
        *upload = 70;
        return S_OK;
    }
    HRESULT SetResourceSetting(std::uint32_t, const proxy_record*) override { return E_NOTIMPL; }
    HRESULT GetByteTotals(std::uint64_t* received, std::uint64_t* second) override {
        *received = 1000;
        *second = 1;
        return S_OK;
    }
    HRESULT SetSpeedLimit(std::uint32_t kind, ISpeedLimit* limit) override {
        EXPECT_TRUE(limit);
        return note("limit-" + std::to_string(kind));
    }
    HRESULT GetDownloadedBytes(task_statistics*) override { return E_NOTIMPL; }
    HRESULT Advise(IUnknown*) override { return E_NOTIMPL; }
    HRESULT Unadvise(IUnknown*) override { return E_NOTIMPL; }
    HRESULT Reserved16() override { return E_NOTIMPL; }
    HRESULT Reserved17() override { return E_NOTIMPL; }
    HRESULT SetQueryResult(IP2pQueryResParam*, std::uint32_t, const hub_peer_values*) override {
        return note("result");
    }
    HRESULT AddPeer(const std::intptr_t* values) override {
        return note("peer-" + std::to_string(values[6]));
    }
    HRESULT GetFirstValue(std::int32_t* value) override { return *value = first, S_OK; }
    HRESULT SetFirstValue(std::int32_t value) override { return first = value, S_OK; }
    HRESULT Reserved22() override { return E_NOTIMPL; }
    HRESULT GetSecondValue(std::int32_t* value) override { return *value = second, S_OK; }
    HRESULT SetSecondValue(std::int32_t value) override { return second = value, S_OK; }
    HRESULT Reserved25() override { return E_NOTIMPL; }
    HRESULT GetSourceStatistics(source_statistics* statistics) override {
        statistics->total_bytes = 1000;
        return S_OK;
    }
    HRESULT AddPeerEx(const std::intptr_t* values) override {
        return note("peer-" + std::to_string(values[10]));
    }

    std::int32_t first = 3, second = 4;
    std::vector<std::string> calls;

private:
    void* find_other_interface(const guid& id) override {
        return id == IPeerSubTask::iid ? static_cast<IPeerSubTask*>(this) : nullptr;
    }
    HRESULT note(std::string call) { return calls.push_back(std::move(call)), S_OK; }
};

class played_peer_module final : public platform::com_object<IPeerModule> {
public:
    HRESULT Reserved3() override { return E_NOTIMPL; }
    HRESULT CreateForTask(const peer_download*, IPeerSubTask**) override { return E_NOTIMPL; }
    HRESULT CreateForSubTask(const peer_download* download, IPeerSubTask** created) override {
        EXPECT_EQ(download->gcid.length, sizeof(content_id));
        EXPECT_EQ(download->start, 1000u);
        parts.push_back(platform::make_object<played_peer_part>());
        *created = com_ptr<IPeerSubTask>(parts.back()).detach();
        return S_OK;
    }
    HRESULT OnTaskCompleted(tagSTRING, tagSTRING, std::uint64_t, tagSTRING, std::int32_t) override {
        return E_NOTIMPL;
    }
    HRESULT Reserved7() override { return E_NOTIMPL; }
    HRESULT ReportResourceChanges(tagSTRING, tagSTRING, std::uint64_t size, tagSTRING,
                                  std::int32_t) override {
        return reported_size = size, S_OK;
    }

    std::vector<com_ptr<played_peer_part>> parts;
    std::uint64_t reported_size = 0;
};

using peers_of_a_sub_task = sub_task_test;

TEST_F(peers_of_a_sub_task, come_through_the_optional_module) {
    const std::string file = sample_file(300'000);
    const std::intptr_t peer[11] = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10};
    const auto module = platform::make_object<played_peer_module>();
    run([&] {
        host_->RegisterObject(SID_PeerModule, module.get());
        play_caller(file.size() + 1000);
        create_by_cid(info_of_file(file, 10), {1000, file.size()});
        sub_task_->SetActive(false);
        sub_task_->AddPeer(peer);
        sub_task_->Start();
        ASSERT_EQ(module->parts.size(), 1u);
        played_peer_part& part = *module->parts[0];
        EXPECT_EQ(part.first, -1);
        sub_task_->SetActive(true);
        EXPECT_EQ(part.first, 3);
        EXPECT_EQ(part.second, 4);
        sub_task_->AddPeerEx(peer);

        std::uint32_t download = 0, upload = 0;
        sub_task_->GetSpeed(&download, &upload);
        EXPECT_EQ(download, 500u);
        EXPECT_EQ(upload, 70u);
        sub_task_status status{};
        sub_task_->GetStatus(&status);
        EXPECT_EQ(status.downloading_count, 1u);
        EXPECT_EQ(status.received_bytes, 1000u);
        source_statistics statistics{};
        sub_task_->GetSourceStatistics(&statistics);
        EXPECT_EQ(statistics.total_bytes, 1000u);
        EXPECT_EQ(sub_task_->IsExhausted(), S_FALSE);
        sub_task_->ReportResourceChanges(7, {}, {}, {});
        EXPECT_EQ(module->reported_size, 7u);

        sub_task_->EnablePeers(false);
        EXPECT_THAT(part.calls,
                    ElementsAre("result", "limit-0", "limit-1", "start", "peer-6", "peer-10", "stop"));
        EXPECT_THAT(sink_->story, ElementsAre("added", "removed"));
        sub_task_->EnablePeers(true);
        EXPECT_EQ(module->parts.size(), 2u);
        sub_task_ = nullptr;
        EXPECT_EQ(module->parts[1]->calls.back(), "stop");
        host_->UnregisterObject(SID_PeerModule);
    });
}

} // namespace
} // namespace ferrant
