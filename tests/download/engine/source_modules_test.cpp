// Optional modules that take part in a download. No library has one, so the test plays them.
#include "download/engine/engine_rig.h"

namespace ferrant {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using story = std::vector<std::string>;

// A module's part of one download, which brings no bytes.
class played_part final : public platform::com_object<IPeerSubTask> {
public:
    explicit played_part(story& told) : told_(told) {}

    HRESULT Start() override { return tell("start"); }
    HRESULT Stop() override { return tell("stop"); }
    HRESULT GetResourceCount(std::uint32_t* count) override { return *count = 1, S_OK; }
    HRESULT GetResourceInfo(std::uint32_t, pipe_info* info) override {
        *info = {.state = p2sp_resource::DOWNLOADING, .received_bytes = 7};
        return S_OK;
    }
    HRESULT RemoveResourceUrl(tagSTRING) override { return S_OK; }
    HRESULT IsExhausted() override { return S_OK; }
    HRESULT GetSpeed(std::uint32_t*, std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT SetResourceSetting(std::uint32_t, const proxy_record*) override { return E_NOTIMPL; }
    HRESULT GetByteTotals(std::uint64_t* received, std::uint64_t* second) override {
        return *received = 7, *second = 0, S_OK;
    }
    HRESULT SetSpeedLimit(std::uint32_t, ISpeedLimit* limit) override { return tell(limit ? "limit" : "-"); }
    HRESULT GetDownloadedBytes(task_statistics* bytes) override { return bytes->module_bytes[0] = 7, S_OK; }
    HRESULT Advise(IUnknown*) override { return E_NOTIMPL; }
    HRESULT Unadvise(IUnknown*) override { return E_NOTIMPL; }
    HRESULT Reserved16() override { return E_NOTIMPL; }
    HRESULT Reserved17() override { return E_NOTIMPL; }
    HRESULT SetQueryResult(IP2pQueryResParam*, std::uint32_t, const hub_peer_values* values) override {
        return tell("hub " + std::to_string(values->first));
    }
    HRESULT AddPeer(const std::intptr_t*) override { return E_NOTIMPL; }
    HRESULT GetFirstValue(std::int32_t*) override { return E_NOTIMPL; }
    HRESULT SetFirstValue(std::int32_t) override { return E_NOTIMPL; }
    HRESULT Reserved22() override { return E_NOTIMPL; }
    HRESULT GetSecondValue(std::int32_t*) override { return E_NOTIMPL; }
    HRESULT SetSecondValue(std::int32_t) override { return E_NOTIMPL; }
    HRESULT Reserved25() override { return E_NOTIMPL; }
    HRESULT GetSourceStatistics(source_statistics* statistics) override {
        statistics->peer_module[0] = 9;
        *std::rbegin(statistics->peer_module) = 1;
        return S_OK;
    }

private:
    HRESULT tell(std::string word) { return told_.push_back(std::move(word)), S_OK; }

    story& told_;
};

class played_module final : public platform::com_object<IPeerModule> {
public:
    HRESULT Reserved3() override { return E_NOTIMPL; }
    HRESULT CreateForTask(const peer_download* download, IPeerSubTask** part) override {
        told.push_back("make " + std::to_string(download->size));
        EXPECT_EQ(download->retry_count, 9);
        *part = platform::make_object<played_part>(told).detach();
        return S_OK;
    }
    HRESULT CreateForSubTask(const peer_download*, IPeerSubTask**) override { return E_NOTIMPL; }
    HRESULT OnTaskCompleted(tagSTRING, tagSTRING, std::uint64_t size, tagSTRING, std::int32_t) override {
        return told.push_back("complete " + std::to_string(size)), S_OK;
    }
    HRESULT Reserved7() override { return E_NOTIMPL; }
    HRESULT ReportResourceChanges(tagSTRING, tagSTRING, std::uint64_t, tagSTRING, std::int32_t) override {
        return E_NOTIMPL;
    }

    story told;
};

class a_task_with_modules : public the_engine {
protected:
    a_task_with_modules() {
        client.host()->RegisterObject(SID_PeerModule, peers.get());
        client.host()->RegisterObject(SID_BtModule, bt.get());
        hub.by_url = [](const cmd_query&) {
            hub_info info = info_of_file(content, gcid_from_one_server);
            info.peers.first = 3;
            return hub_answer{std::move(info)};
        };
    }
    ~a_task_with_modules() override {
        for (const guid& id : {SID_PeerModule, SID_BtModule}) client.host()->UnregisterObject(id);
    }

    const com_ptr<played_module> peers = platform::make_object<played_module>(),
                                 bt = platform::make_object<played_module>();
};

TEST_F(a_task_with_modules, lets_them_take_part_once_the_hub_knows_the_file) {
    parameters.connection_budget = 5;
    start_slowly();
    run([&] {
        EXPECT_EQ(engine->get_pipe_info().size(), 2u);
        EXPECT_EQ(engine->get_search_status().source_count, 1);
        EXPECT_EQ(engine->get_statistics().module_bytes[0], 7u);
        EXPECT_EQ(engine->get_byte_totals().received_bytes, info.resources.get_totals().received_bytes + 7);
    });
    finish();
    run([&] { // what a part has said last still counts
        EXPECT_EQ(engine->get_source_statistics().peer_module[0], 9);
        EXPECT_EQ(engine->get_byte_totals().received_bytes, info.resources.get_totals().received_bytes + 7);
        EXPECT_EQ(info.connection_count, 3u); // the hub's first value
    });
    ASSERT_EQ(hub.completions.size(), 1u);
    EXPECT_TRUE(hub.completions.front().peer_flag);
    const std::string size = std::to_string(content.size());
    EXPECT_THAT(peers->told,
                ElementsAre("make " + size, "hub 3", "limit", "limit", "start", "stop", "complete " + size));
    EXPECT_THAT(bt->told, IsEmpty()); // the file is too small for it
}

TEST_F(a_task_with_modules, ends_a_part_that_its_client_has_disabled) {
    start_slowly();
    run([&] {
        engine->set_module_enabled(ITask::peer_module, false);
        EXPECT_FALSE(engine->get_peer_module());
    });
    finish();
    EXPECT_EQ(std::ranges::count(peers->told, "stop"), 1);
}

} // namespace
} // namespace ferrant
