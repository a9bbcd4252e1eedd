#include "plugins/peer_id/peer_id_builder.h"

#include "platform/files/volume.h"
#include "platform/net/network.h"
#include "platform/settings/profile.h"
#include "plugin_support/files/folders.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/host_access/stat_data.h"
#include "plugins/peer_id/peer_id.h"

#include <random>
#include <vector>

namespace sibbet {
namespace {

std::vector<std::string> rejected_patterns() {
    const auto& statistics = plugin_support::module_stat_data;
    std::vector<std::string> patterns;
    const std::int32_t count = statistics.get_int("filter_peerid", "filter_size", 0);
    for (std::int32_t i = 0; i < count; ++i) {
        std::string pattern = statistics.get_string("filter_peerid", "filter" + std::to_string(i), "");
        if (pattern.size() == 2 * address().size()) patterns.push_back(std::move(pattern));
    }
    return patterns;
}

address machine_address() {
    if (const auto found = adapter_address(platform::network_adapters(), rejected_patterns())) return *found;
    if (const auto volume = platform::get_volume_info("C:\\")) return serial_address(volume->serial_number);
    return {0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF};
}

// Returns the installation's code, chosen at random at the first start and saved in a file. If it cannot be
// saved, returns a fixed code that all installations share.
std::string install_id() {
    constexpr std::string_view section = "setupparams", key = "productid", fallback_id = "KLM";
    const std::string file = plugin_support::get_profile_dir(true) + "stid.ini";
    const std::string kept = platform::read_profile(file, section, key).value_or("");
    if (!kept.empty() && kept != fallback_id) return kept;

    std::random_device random;
    std::string generated;
    do generated = base36(random());
    while (generated == fallback_id);
    return platform::write_profile(file, section, key, generated) ? generated : std::string(fallback_id);
}

} // namespace

std::string peer_id_builder::build(std::uint32_t product_flags) {
    if (product_flags == 0)
        product_flags = static_cast<std::uint32_t>(plugin_support::module_setting.get_product_flag());
    return assemble_peer_id(machine_address(), install_id(), product_flags);
}

} // namespace sibbet
