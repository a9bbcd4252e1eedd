#include "plugins/peer_id/peer_id.h"

#include "platform/files/file.h"
#include "platform/settings/profile.h"
#include "plugin_support/files/folders.h"
#include "plugins/peer_id/peer_id_builder.h"

#include <gmock/gmock.h>

namespace {

using namespace sibbet;

TEST(peer_id, holds_the_machine_s_address_with_its_bytes_reversed) {
    platform::network_adapter adapter;
    EXPECT_EQ(adapter_address({&adapter, 1}, {}), std::nullopt);
    adapter.address = {0x00, 0x11, 0x22, 0x33, 0x44, 0x55};
    EXPECT_EQ(adapter_address({&adapter, 1}, {}), (address{0x55, 0x44, 0x33, 0x22, 0x11, 0x00}));
}

TEST(peer_id, is_put_together_from_parts_of_fixed_length) {
    const address serial = serial_address(0x1234ABCD);
    EXPECT_EQ(assemble_peer_id(serial, "X1Z", 1), "CDAB34122040X1Z2");
    EXPECT_EQ(assemble_peer_id(serial, "AB", 1), "0000000000000000");

    const std::pair<std::uint32_t, const char*> codes[] = {
        {0, "000"}, {35, "Z00"}, {36, "010"}, {46654, "YZZ"}, {46655, "000"}};
    for (const auto& [value, code] : codes) EXPECT_EQ(base36(value), code) << value;
    const std::pair<std::uint32_t, char> products[] = {
        {0, '1'}, {1, '2'}, {0x1F, '6'}, {0x20, '8'}, {0x40, '9'}, {0x80, 'A'}, {0xFFFFFFFF, 'Y'}};
    for (const auto& [flags, product] : products) EXPECT_EQ(product_char(flags), product) << flags;
}

TEST(peer_id, stays_the_same_from_start_to_start) {
    const std::string file = plugin_support::get_profile_dir(true) + "stid.ini";
    platform::delete_file(file);
    const std::string id = peer_id_builder().id();
    EXPECT_THAT(id, testing::MatchesRegex("[0-9A-F]{12}[0-9A-Z]{3}1"));
    EXPECT_EQ(id.substr(12, 3), platform::read_profile(file, "setupparams", "productid"));
    EXPECT_NE(id.substr(12, 3), "KLM");
    EXPECT_EQ(peer_id_builder().id(), id);
    EXPECT_EQ(peer_id_builder::build(0x80), id.substr(0, 15) + 'A');

    platform::write_profile(file, "setupparams", "productid", "AB");
    EXPECT_EQ(peer_id_builder().id(), "0000000000000000");
    platform::delete_file(file);
}

} // namespace
