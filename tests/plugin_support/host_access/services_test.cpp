#include "platform/com/com_object.h"
#include "plugin_support/host_access/file_io_system.h"
#include "plugin_support/host_access/peer_info.h"

#include <gtest/gtest.h>

namespace plugin_support {
namespace {

// Numbers its units from 0.
class cache : public platform::com_object<IFileIoSystem> {
public:
    std::string opened;

private:
    HRESULT OpenUnit(IFileIoSystemEvents*, std::uint64_t file_size, tagSTRING path, tagRANGE_ARRAY valid,
                     std::int32_t keep_open, std::int32_t read_only, std::uint32_t* unit) override {
        opened = std::string(path.view()) + ' ' + std::to_string(file_size) + ' ' +
                 std::to_string(valid.items[0].end()) + ' ' + std::to_string(keep_open) +
                 std::to_string(read_only);
        return *unit = units_++, S_OK;
    }
    HRESULT OpenEmptyUnit(IFileIoSystemEvents*, std::uint64_t, std::uint32_t* unit) override {
        return *unit = units_++, S_OK;
    }

    std::uint32_t units_ = 0;
};

TEST(file_io_system, opens_units_when_there_is_a_cache) {
    range_queue valid;
    valid.add_range(range(10, 20));
    EXPECT_EQ(module_file_io_system.start_operation_from(nullptr, 1), file_io_system::none);
    const auto service = platform::make_object<cache>();
    create_file_io_system(service.get());
    create_file_io_system(platform::make_object<cache>().get()); // too late
    EXPECT_EQ(module_file_io_system.start_operation(nullptr, 1ull << 40, "C:\\a", valid, true, false), 0u);
    EXPECT_EQ(module_file_io_system.start_operation_from(nullptr, 1), 1u);
    EXPECT_EQ(service->opened, "C:\\a 1099511627776 30 10");
    destroy_file_io_system();
    EXPECT_EQ(module_file_io_system.start_operation_from(nullptr, 1), file_io_system::none);
}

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
