#include "plugin_support/host_access/setting.h"

#include "platform/com/com_object.h"

#include <gtest/gtest.h>
#include <map>

namespace plugin_support {
namespace {

// Knows a number for some "section/key" pairs.
class numbers : public platform::com_object<ISetting> {
public:
    explicit numbers(std::map<std::string, std::int64_t> known) : known_(std::move(known)) {}

    HRESULT GetInt64(tagSTRING section, tagSTRING key, std::int64_t* value) override {
        const auto found = known_.find(std::string(section.view()) + "/" + std::string(key.view()));
        if (found == known_.end()) return E_FAIL;
        *value = found->second;
        return S_OK;
    }
    HRESULT GetInt(tagSTRING section, tagSTRING key, std::int32_t* value) override {
        std::int64_t number = 0;
        const HRESULT read = GetInt64(section, key, &number);
        if (succeeded(read)) *value = number != 0;
        return read;
    }
    HRESULT GetString(tagSTRING, tagSTRING, IStringSetter* value) override { return value->Set(0, ""); }
    HRESULT SetInt64(tagSTRING, tagSTRING, std::int64_t) override { return E_NOTIMPL; }
    HRESULT SetInt(tagSTRING, tagSTRING, std::int32_t) override { return E_NOTIMPL; }
    HRESULT SetString(tagSTRING, tagSTRING, tagSTRING) override { return E_NOTIMPL; }
    HRESULT Advise(ISettingEvents*) override { return E_NOTIMPL; }
    HRESULT Unadvise(ISettingEvents*) override { return E_NOTIMPL; }

private:
    std::map<std::string, std::int64_t> known_;
};

TEST(setting, falls_back_where_the_host_has_no_value) {
    const auto service = platform::make_object<numbers>(
        std::map<std::string, std::int64_t>{{"env/product_flag", 0x1'0000'0007}, {"debug/show_peer_id", 2}});
    EXPECT_EQ(module_setting.get_int("env", "product_flag", 5), 5); // without a host
    create_setting(service.get());
    create_setting(platform::make_object<numbers>(std::map<std::string, std::int64_t>{}).get()); // too late
    EXPECT_EQ(module_setting.get_product_flag(), 7); // its low half
    EXPECT_EQ(module_setting.get_int("env", "other", 5), 5);
    EXPECT_EQ(module_setting.get_string("env", "other", "fallback"), ""); // the host knows an empty text
    EXPECT_FALSE(module_setting.get_bool("env", "other", false));
    EXPECT_TRUE(show_peer_id);
    destroy_setting();
    EXPECT_EQ(module_setting.get_product_flag(), 0);
    service->AddRef();
    EXPECT_EQ(service->Release(), 1u);
}

} // namespace
} // namespace plugin_support
