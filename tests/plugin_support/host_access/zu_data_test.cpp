#include "plugin_support/host_access/zu_data.h"

#include "plugin_support/com/module.h"
#include "plugin_support/com/plugin_object.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

// A record of another library than the host's.
class foreign_record final : public platform::com_object<IZuData> {
    HRESULT CopyTo(IZuData* target) override { return target->SetInt64({4, "size"}, 7); }

    HRESULT SetName(tagSTRING) override { return E_NOTIMPL; }
    HRESULT GetName(IStringSetter*) override { return E_NOTIMPL; }
    HRESULT SetInt64(tagSTRING, std::int64_t) override { return E_NOTIMPL; }
    HRESULT GetInt64(tagSTRING, std::int64_t*) override { return E_NOTIMPL; }
    HRESULT SetString(tagSTRING, tagSTRING) override { return E_NOTIMPL; }
    HRESULT GetString(tagSTRING, IStringSetter*) override { return E_NOTIMPL; }
    HRESULT SetData(tagSTRING, IZuData*) override { return E_NOTIMPL; }
    HRESULT GetData(tagSTRING, IZuData**) override { return E_NOTIMPL; }
    HRESULT Encode(IStringSetter*) override { return E_NOTIMPL; }
    HRESULT Decode(tagSTRING) override { return E_NOTIMPL; }
    HRESULT Clear() override { return E_NOTIMPL; }
};

TEST(zu_data, shares_the_hosts_records_and_copies_others) {
    const module_object<IDownloadLib> host("Pindrel.dll", CLSID_DownloadLib);
    module_host = &*host;
    zu_data first;
    zu_data(first.get()).set_value(std::string_view("size and more").substr(0, 4), 5);
    first.set_string("text", "5");
    EXPECT_EQ(first.get_value("size", -1), 5);
    EXPECT_EQ(first.get_value("text", -1), -1);
    EXPECT_EQ(zu_data(platform::make_object<foreign_record>().get()).get_value("size", -1), 7);

    module_host = nullptr;
    zu_data none;
    none.set_value("size", 5);
    EXPECT_EQ(none.get_value("size", -1), -1);
}

} // namespace
} // namespace plugin_support
