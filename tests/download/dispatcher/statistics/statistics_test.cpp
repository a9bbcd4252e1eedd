/*
 * Runs a fake download with three resources, lets it end, and reads back the record that it leaves
 * in a scratch folder. The settings made by write_to turn the output on and choose the folder. The
 * record is decoded by stored_record, which follows slash-separated paths down to one value. The
 * fixture keeps a module host registered meanwhile.
 */
#include "download/dispatcher/dispatcher_test.h"
#include "plugin_support/com/module.h"
#include "plugin_support/com/plugin_object.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/zu_data.h"
#include "support/scratch_folder.h"

namespace wendle {
namespace {

using plugin_support::STRING_EX;
using plugin_support::zu_data;

// Reads a record that was written to a file. A path is like "used_resource_list/0/resource_id".
class stored_record {
public:
    explicit stored_record(const std::string& bencode) { record_.decode(bencode); }

    // A missing number reads as -1, so a wrong path cannot pass for a count of 0.
    std::int64_t number(const std::string& path) const {
        return parent_of(path).get_value(name_of(path), -1);
    }
    std::string text(const std::string& path) const {
        std::string value;
        plugin_support::CStringSetter setter(&value);
        parent_of(path).get()->GetString(STRING_EX(name_of(path)), &setter);
        return value;
    }

private:
    static std::string name_of(const std::string& path) { return path.substr(path.rfind('/') + 1); }
    // Opens every part of the path but the last. For "used_resource_list/0/resource_id" that is
    // the list and then its entry 0, and name_of supplies the rest. Where a part is missing, an
    // empty record takes its place and the walk goes on.
    zu_data parent_of(const std::string& path) const {
        zu_data record = record_;
        for (std::size_t begin = 0, end; (end = path.find('/', begin)) != path.npos; begin = end + 1) {
            com_ptr<IZuData> member;
            record.get()->GetData(STRING_EX(path.substr(begin, end - begin)), member.out());
            record = member ? zu_data(member.get()) : zu_data();
        }
        return record;
    }

    zu_data record_;
};

class statistics : public dispatcher_test {
protected:
    // host_ is built before this body runs and destroyed after the destructor's body, so the
    // global pointer does not outlive its object.
    statistics() { plugin_support::module_host = &*host_; }
    ~statistics() override { plugin_support::module_host = nullptr; }

    static void write_to(const std::string& folder) {
        use_settings(
            {{"dispatch/output_dispatch_stat", "1"}, {"dispatch/output_dispatch_stat_path", folder}});
    }

    const scratch_folder folder_;
    const plugin_support::module_object<IDownloadLib> host_{"Pindrel.dll", CLSID_DownloadLib};
};

TEST_F(statistics, tell_what_became_of_every_resource) {
    write_to(folder_.path());
    {
        // The download must be gone before the folder is read, hence the inner block.
        fake_download download(64 * MiB);
        download.origin->mode_value = 2;
        download.origin->speed_hint = 5000;
        const auto mirror = platform::make_object<fake_resource>(*download.task, "me:secret@mirror", false);
        const auto unused = platform::make_object<fake_resource>(*download.task, "unused", false);
        download.bridge->SetTaskLinkRank(40);
        download.start();
        download.serve(MiB);
        download.bridge->AddResource(mirror.get());
        mirror->pipes.at(0)->fail();
        // The mirror has had a pipe by now. It therefore stays among the used resources, marked as
        // abandoned, and the list of abandoned ones remains empty.
        download.bridge->AbandonResource(mirror.get());
        // With nothing left to fetch, the resource added next gets no work and ends up in the
        // unused list.
        download.task->missing.clear();
        download.bridge->AddResource(unused.get());
    }
    const std::vector<std::string> files = names_on_disk(folder_.native());
    ASSERT_EQ(files.size(), 1u);
    // The name spells out a time from year to second. Only the 20 of the year is fixed, so the
    // test does not depend on the clock.
    EXPECT_THAT(files[0], testing::MatchesRegex("20..年.*月.*日.*时.*分.*秒.*\\.txt"));
    const std::string content = content_on_disk(folder_.native() / files[0]);
    EXPECT_THAT(content, testing::Not(testing::HasSubstr("secret")));

    const stored_record record(content);
    EXPECT_EQ(record.number("res_type"), 40);
    EXPECT_EQ(record.text("task_url"), "http://origin/file?sessionid=");
    EXPECT_EQ(record.number("abandoned_resource_list/count"), 0);
    EXPECT_EQ(record.number("unused_resource_list/count"), 1);
    EXPECT_EQ(record.text("unused_resource_list/0/resource_id"), "http://unused/file");
    // As a 64-bit number this is 4294967295, which differs from the -1 of a missing entry.
    EXPECT_EQ(record.number("unused_resource_list/0/experience_speed"), UINT32_MAX);
    EXPECT_EQ(record.number("unused_resource_list/0/useable score"), 6);

    ASSERT_EQ(record.number("used_resource_list/count"), 2);
    EXPECT_EQ(record.text("used_resource_list/0/resource_id"), "http://mirror/file");
    EXPECT_EQ(record.number("used_resource_list/0/is_abandoned"), 1);
    EXPECT_EQ(record.number("used_resource_list/0/pipe_list/0/connect_fail_count"), 1);
    EXPECT_EQ(record.number("used_resource_list/1/experience_speed"), 5000);
    EXPECT_EQ(record.number("used_resource_list/1/is_abandoned"), 0);
    EXPECT_EQ(record.number("used_resource_list/1/pipe_list/count"), 2);
    EXPECT_EQ(record.number("used_resource_list/1/pipe_list/1/connect_count"), 1);
    // How the bytes are split between the two pipes is left open; only their sum is checked.
    EXPECT_EQ(record.number("used_resource_list/1/pipe_list/0/download_bytes") +
                  record.number("used_resource_list/1/pipe_list/1/download_bytes"),
              2 * MiB + 1);
}

TEST_F(statistics, are_kept_only_if_a_setting_asks_for_them) {
    {
        // The temporary is destroyed at the semicolon, so the download is over when the folder is
        // read.
        fake_download(MiB).start();
    }
    EXPECT_TRUE(names_on_disk(folder_.native()).empty());
}

} // namespace
} // namespace wendle
