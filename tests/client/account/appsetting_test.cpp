#include "client/account/appsetting.h"

#include "client/account/data_files.h"
#include "client/text/locale.h"
#include "platform/files/directory.h"
#include "platform/files/file.h"
#include "platform/files/whole_file.h"
#include "platform/settings/profile.h"
#include "platform/text/text.h"

#include <gmock/gmock.h>

namespace client {
namespace {

class appsetting : public testing::Test {
protected:
    appsetting() {
        CLocaleModule::Instance().Load(0);
        platform::create_directory_tree(GetDataFolder(false));
        platform::delete_file(file_);
    }
    ~appsetting() override {
        platform::delete_file(file_);
        CLocaleModule::Instance().Release();
    }

    const std::string file_ = GetDataFolder(false) + "\\Appsetting.cfg";
};

TEST_F(appsetting, keeps_its_defaults_without_a_file) {
    CAppsetting settings;
    EXPECT_FALSE(settings.Load());
    EXPECT_TRUE(settings.AutoStart && settings.EnableTaskbarTips && settings.EnableVirtualDisk);
    EXPECT_EQ(settings.SyncDirectory, "Norvek");
}

TEST_F(appsetting, is_saved_as_a_utf16_profile) {
    CAppsetting settings;
    settings.EnableTaskbarTips = false;
    settings.SyncDirectory = "云\U0001F600";
    settings.ComputerName = "PC\r\nversion=2"; // must not become another line
    settings.UpGradeMode = -3;
    settings.FileTransDetailDlgPos = "1,2,300,400";
    ASSERT_TRUE(settings.Save());
    ASSERT_TRUE(settings.Save()); // over the old file

    const std::u16string text =
        u"\uFEFF[Quickmere Setting Head]\r\nversion=1\r\n[Quickmere Setting Value]\r\n"
        u"EnableTaskbarTips=N\r\nSyncDirectory=云\U0001F600\r\nComputerName=PC\r\n"
        u"UpGradeMode=-3\r\nEnableVirtualDisk=Y\r\nFileTransDetailDlgPos=1,2,300,400\r\n";
    EXPECT_EQ(platform::read_whole_file(file_),
              std::string(reinterpret_cast<const char*>(text.data()), text.size() * 2));

    CAppsetting loaded;
    ASSERT_TRUE(loaded.Load());
    EXPECT_FALSE(loaded.EnableTaskbarTips);
    EXPECT_TRUE(loaded.EnableVirtualDisk);
    EXPECT_EQ(loaded.SyncDirectory, settings.SyncDirectory);
    EXPECT_EQ(loaded.ComputerName, "PC");
    EXPECT_EQ(loaded.UpGradeMode, -3);
    EXPECT_EQ(loaded.FileTransDetailDlgPos, "1,2,300,400");
}

TEST_F(appsetting, understands_what_a_user_has_written) {
    const std::pair<const char*, bool> flags[] = {{"on", true}, {"1", true},  {"yes", true},    {"YES", true},
                                                  {"N", false}, {"0", false}, {"false", false}, {"", false}};
    for (const auto& [text, on] : flags) {
        platform::write_profile(file_, "Quickmere Setting Value", "EnableTaskbarTips", text);
        CAppsetting settings;
        ASSERT_TRUE(settings.Load());
        EXPECT_EQ(settings.EnableTaskbarTips, on) << text;
        EXPECT_FALSE(settings.EnableVirtualDisk); // missing in a file means off
        EXPECT_EQ(settings.SyncDirectory, "");
    }
    std::string long_text, cut_text;
    for (int i = 0; i < 310; ++i) long_text += "文";
    for (int i = 0; i < 299; ++i) cut_text += "文";
    platform::write_profile(file_, "Quickmere Setting Value", "ComputerName", long_text);
    CAppsetting settings;
    ASSERT_TRUE(settings.Load());
    EXPECT_EQ(settings.ComputerName, cut_text);
}

TEST_F(appsetting, whether_it_starts_at_login_is_the_desktop_s_to_say) {
    CAppsetting settings;
    ASSERT_TRUE(settings.Save());
    for (const bool on : {true, false}) {
        settings.AutoStart = on;
        settings.ApplyAutoStart();
        CAppsetting loaded;
        loaded.AutoStart = !on;
        ASSERT_TRUE(loaded.Load());
        EXPECT_EQ(loaded.AutoStart, on);
    }
}

} // namespace
} // namespace client
