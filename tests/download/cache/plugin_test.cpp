/*
 * Loads the cache plug-in through a host, opens an input and a unit over one file, and unloads
 * Brundle.dll while their transfers may still run. The first CreateDataInput comes from the test's
 * own thread and must fail; the later cache calls go through run_on. At the end the file must be
 * unchanged and no flush reported.
 */
#include "download/cache/cache_test.h"
#include "interfaces/cache/data_input.h"
#include "interfaces/host/download_lib.h"
#include "plugin_support/com/module.h"
#include "support/scratch_folder.h"

namespace brundle {
namespace {

using plugin_support::STRING_EX;

TEST(plugin, loads_on_request_and_unloads_with_transfers_under_way) {
    const scratch_folder folder;
    const std::string content = random_bytes(1024 * page);
    folder.write("data", content);
    const std::string file = folder.path("data");
    const auto sink = platform::make_object<recording_sink>();
    const plugin_support::module_object<IDownloadLib> host("Pindrel.dll", CLSID_DownloadLib);
    ASSERT_EQ(host->Init(STRING_EX("")), S_OK);

    com_ptr<IAsynFrame> frame;
    com_ptr<IFileIoSystem> cache;
    com_ptr<IDataInput> input;
    host->QueryObject(IAsynFrame::iid, frame.out_void());
    ASSERT_EQ(host->QueryObject(IFileIoSystem::iid, cache.out_void()), S_OK);
    EXPECT_TRUE(cache.as<IFileIoSystem2>());
    EXPECT_EQ(cache->CreateDataInput(STRING_EX(file), input.out()), E_FAIL); // not the frame thread

    framework::run_on(*frame, [&] {
        EXPECT_EQ(cache->CreateDataInput(STRING_EX(file), input.out()), S_OK);
        input->PreRead(0, range::open);
        const unit_id unit = plugin_support::file_io_system(cache.get())
                                 .start_operation(sink.get(), content.size(), file, {}, true, false);
        // Writes 7 pages and skips the eighth, which leaves 128 separate ranges. Their bytes equal
        // those in the file, so it compares equal whichever of them reach the disk.
        for (std::uint64_t at = 0; at < content.size(); at += 8 * page)
            cache->WriteData(unit, content.data() + at, at, 7 * page);
        cache->FlushUnit(unit);
        EXPECT_EQ(host->UnloadPlugin(STRING_EX("Brundle.dll")), S_OK);

        // The held reference keeps the cache object callable after the unload, but it refuses
        // work.
        EXPECT_EQ(cache->FlushUnit(unit), E_UNEXPECTED);
        input = nullptr;
        cache = nullptr;
    });
    frame = nullptr;
    EXPECT_EQ(host->Uninit(), S_OK);
    EXPECT_EQ(sink->flush_reports, 0);
    EXPECT_TRUE(content_on_disk(folder.native() / "data") == content);
}

} // namespace
} // namespace brundle
