/*
 * Checks the settings as the host sees them and as plug-ins see them. Both views share one store,
 * but plug-ins read and write names of their own, so neither side's values replace the other's.
 * CSetting is the plug-ins' interface to it and also reports changes of the "env" section to an
 * ISettingEvents sink, through the frame's thread.
 */
#include "host/stores/setting_service.h"

#include "framework/loaded_frame.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "support/scratch_folder.h"

#include <gmock/gmock.h>
#include <sstream>

namespace {

using namespace pindrel;
using plugin_support::STRING_EX;
using testing::ElementsAre;

TEST(setting, reads_a_file_that_cannot_override_the_hosts_values) {
    const scratch_folder folder;
    // What plug-ins read as env/user_name is stored as env_i/user_name_o. Of two equal keys the
    // first counts, so "second" is ignored.
    folder.write("settings.ini", "[env]\r\nuser_name=host's\r\nuser_name=second\r\n"
                                 "[env_i]\r\nuser_name_o=plug-ins'\r\nvorhelm_version_o=9\r\n"
                                 "setting_file_name_o=other.ini\r\nproduct_release_id_o=9\r\n");
    setting settings(folder.path("settings.ini"));
    const plugin_settings of_plugins(settings);
    EXPECT_EQ(settings.find_string("env", "user_name"), "host's");
    EXPECT_EQ(of_plugins.find_string("env", "user_name"), "plug-ins'");
    // The file names other.ini, but this value, like the version and the release id below, comes
    // from the host.
    EXPECT_EQ(of_plugins.find_string("env", "setting_file_name"), "i18n_config.ini");
    EXPECT_EQ(of_plugins.find_string("env", "vorhelm_version"), "0.0.0.0"); // a test program has none
    EXPECT_EQ(of_plugins.find_int64("env", "product_release_id"), 0);
}

TEST(setting, gives_plugins_typed_values_of_their_own) {
    const auto service = platform::make_object<CSetting>();
    const STRING_EX section("socket"), key("size");
    // The sevens and the text show whether a getter that fails writes to its output.
    std::int32_t flag = 7;
    std::int64_t number = 7;
    std::string text = "untouched";
    plugin_support::CStringSetter setter(&text);
    EXPECT_EQ(service->GetInt(section, key, &flag), E_FAIL);
    EXPECT_EQ(service->GetInt64(section, key, &number), E_FAIL);
    EXPECT_EQ(service->GetString(section, key, &setter), E_FAIL);
    EXPECT_EQ(std::to_string(flag) + std::to_string(number) + text, "77untouched");

    EXPECT_EQ(service->SetInt(section, key, 5), S_OK);
    EXPECT_EQ(service->GetInt(section, key, &flag), S_OK);
    EXPECT_EQ(service->GetInt64(section, key, &number), S_OK);
    // GetInt reads a truth value, so the stored 5 arrives as 1, while GetInt64 returns the number.
    EXPECT_EQ(flag, 1);
    EXPECT_EQ(number, 5);
    EXPECT_EQ(service->SetInt64(section, key, -1), S_OK);
    EXPECT_EQ(service->GetInt64(section, key, &number), S_OK);
    EXPECT_EQ(number, -1);
    // An empty string is a value, not a deletion: GetString succeeds afterwards.
    EXPECT_EQ(service->SetString(section, key, {}), S_OK);
    EXPECT_EQ(service->GetString(section, key, &setter), S_OK);
    EXPECT_EQ(text, "");
    // The host does not find the plug-ins' value under their name for it.
    EXPECT_FALSE(plugin_support::singleton_use<setting>()->find_string("socket", "size"));
}

// A sink that notes each change as "section key before now" and checks that it is called on the
// frame's thread.
struct change_log : platform::com_object<ISettingEvents> {
    explicit change_log(IAsynFrame* frame) : frame(frame) {}

    template <class T>
    HRESULT add(tagSTRING section, tagSTRING key, const T& before, const T& now) {
        EXPECT_EQ(frame->IsInAsynFrameThread(), S_OK);
        std::ostringstream line;
        line << section.view() << ' ' << key.view() << ' ' << before << ' ' << now;
        changes.push_back(line.str());
        return S_OK;
    }
    HRESULT OnInt64Changed(tagSTRING section, tagSTRING key, std::int64_t before, std::int64_t now) override {
        return add(section, key, before, now);
    }
    HRESULT OnIntChanged(tagSTRING section, tagSTRING key, std::int32_t before, std::int32_t now) override {
        return add(section, key, before, now);
    }
    HRESULT OnStringChanged(tagSTRING section, tagSTRING key, tagSTRING before, tagSTRING now) override {
        return add(section, key, before.view(), now.view());
    }

    IAsynFrame* const frame;
    std::vector<std::string> changes;
};

TEST(setting, notifies_changes_of_the_environment_on_the_frame_thread) {
    framework::loaded_frame frame;
    const auto service = platform::make_object<CSetting>();
    const auto log = platform::make_object<change_log>(frame.frame.get());
    EXPECT_EQ(service->Advise(log.get()), S_OK);
    const STRING_EX env("env"), limit("limit"), flag("flag"), name("name");

    // This is stored without notice, so setting 1 again below is no change and the first report is
    // "1 2".
    service->SetInt64(env, limit, 1); // there is no frame yet
    service->set_frame(frame.frame.get());
    service->SetInt64(env, limit, 1);
    service->SetInt64(env, limit, 2);
    // A value that did not exist is reported with the new one in both places, "5 5". The second
    // call compares the old value as a flag, 1, with 5 and so reports "1 5".
    service->SetInt(env, flag, 5);
    service->SetInt(env, flag, 5);
    service->SetString(env, name, STRING_EX("a"));
    service->SetString(env, name, STRING_EX("b"));
    // Changes outside "env" are not reported.
    service->SetString(STRING_EX("other"), name, STRING_EX("c"));
    frame.run([] {}); // after everything that was posted
    EXPECT_THAT(log->changes,
                ElementsAre("env limit 1 2", "env flag 5 5", "env flag 1 5", "env name a a", "env name a b"));

    frame.run([&] { // so that the change cannot be delivered before the frame is removed
        service->SetInt64(env, limit, 3);
        service->set_frame(nullptr);
        service->SetInt64(env, limit, 4);
    });
    frame.run([] {});
    // Neither 3 nor 4 arrived: the first was posted but lost its frame before delivery, the second
    // had none.
    EXPECT_EQ(log->changes.size(), 5);
}

} // namespace
