#include "platform/com/com_object.h"
#include "plugin_support/host_access/peer_info.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

class known_peer : public platform::com_object<peer_info_service> {
    HRESULT Reserved3() override { return E_NOTIMPL; }
    HRESULT Reserved4() override { return E_NOTIMPL; }
    HRESULT Reserved5() override { return E_NOTIMPL; }
    HRESULT GetInternalIp(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT Reserved7() override { return E_NOTIMPL; }
    HRESULT Reserved8() override { return E_NOTIMPL; }
    HRESULT GetNetworkType(std::uint32_t*) override { return E_NOTIMPL; }
    HRESULT Reserved10() override { return E_NOTIMPL; }
    HRESULT GetPeerId(IStringSetter* id) override { return return_string("0123456789ABCDEF", id); }
    HRESULT GetPeerFlag(std::uint32_t* flag) override { return *flag = 3, S_OK; }
};

TEST(peer_info, is_unknown_without_its_service) {
    EXPECT_EQ(get_peer_id(), std::string(16, '\xFF'));
    EXPECT_EQ(get_peer_flag(), 0u);
    module_peer_info = platform::make_object<known_peer>();
    EXPECT_EQ(get_peer_id(), "0123456789ABCDEF");
    EXPECT_EQ(get_peer_flag(), 3u);
    module_peer_info = nullptr;
}

} // namespace
} // namespace plugin_support
