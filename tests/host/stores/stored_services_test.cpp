/*
 * Runs the same round trips of integers and strings through three stores, then checks what the
 * plain store reports about deleting and saving, and how sealed values lie inside it. The fixture
 * deletes the data folder before each test, so that no test finds values that an earlier one
 * saved.
 */
#include "host/stores/stored_services.h"

#include "platform/files/directory.h"
#include "plugin_support/com/string_ex.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/files/folders.h"

#include <gtest/gtest.h>

namespace {

using namespace pindrel;
using platform::make_object;
using plugin_support::STRING_EX;

const STRING_EX section("section"), key("key");

std::string get_string(ISettingRoot& service, const char* section_name) {
    // Survives when the service passes nothing to the setter, which tells a missing value from a
    // stored empty string.
    std::string text = "absent";
    plugin_support::CStringSetter setter(&text);
    service.GetString(STRING_EX(section_name), key, &setter);
    return text;
}

// Starts without any files.
class stored_services : public testing::Test {
protected:
    void SetUp() override { platform::delete_tree(folder); }

    const std::string folder = plugin_support::get_app_data_dir(false, true);
};

template <class Service>
class stored_service_test : public stored_services {};
using services = testing::Types<CStatDat, CPeerConf, CStatDatEncrypt>;
TYPED_TEST_SUITE(stored_service_test, services);

TYPED_TEST(stored_service_test, keeps_typed_values) {
    const auto service = make_object<TypeParam>();
    std::int32_t narrow = 7;
    std::int64_t wide = 7;
    // A failed read must leave the caller's variable alone, so the 7 set above is still there.
    EXPECT_EQ(service->GetInt(section, key, &narrow), E_FAIL);
    EXPECT_EQ(narrow, 7);
    for (const std::int32_t number : {-5, 12}) {
        EXPECT_EQ(service->SetInt(section, key, number), S_OK);
        EXPECT_EQ(service->GetInt(section, key, &narrow), S_OK);
        EXPECT_EQ(service->GetInt64(section, key, &wide), S_OK);
        EXPECT_EQ(narrow, number);
        EXPECT_EQ(wide, number);
    }
    for (const char* text : {"", "12 letters", "text that takes more than one block"}) {
        EXPECT_EQ(service->SetString(section, key, STRING_EX(text)), S_OK);
        EXPECT_EQ(get_string(*service, "section"), text);
    }
}

TEST_F(stored_services, report_whether_values_were_saved) {
    const auto service = make_object<CStatDat>();
    EXPECT_EQ(service->DeleteKey(section, key), E_FAIL);
    service->SetInt(section, key, 1);
    // Without its folder the store cannot write its file, but it keeps the value in memory, so
    // saving succeeds once the folder is back.
    platform::delete_tree(folder);
    EXPECT_EQ(service->Save(), E_FAIL);
    platform::create_directory_tree(folder);
    EXPECT_EQ(service->Save(), S_OK);
    EXPECT_EQ(service->DeleteKey(section, key), S_OK);
}

TEST_F(stored_services, keep_sealed_values_in_the_plain_store) {
    const auto plain = make_object<CStatDat>();
    const auto sealed = make_object<CStatDatEncrypt>();
    sealed->SetString(section, key, STRING_EX("secret"));
    EXPECT_EQ(get_string(*plain, "section"), "absent");
    EXPECT_EQ(get_string(*plain, "section_encrypt"), "cllXthHA8z5aIEpXCcxSEA==");
    // Text that cannot be unsealed reads as an empty string, not as a missing value, which would
    // leave "absent" in place.
    plain->SetString(STRING_EX("section_encrypt"), key, STRING_EX("does not open"));
    EXPECT_EQ(get_string(*sealed, "section"), "");
    EXPECT_TRUE(com_ptr<IStatDat>(sealed).as<IStatDatEncrpyt>());
    EXPECT_TRUE(com_ptr<IStatDatEncrpyt>(sealed).as<IStatDat>());
}

} // namespace
