#include "download/tasks/reports/delivered_bytes.h"

#include "plugin_support/machine/p2sp_utility.h"

namespace ferrant {
namespace {

enum link_kind { server_link, peer_link, bt_link, emule_link };

void add_peer(delivered_bytes& sum, std::string_view link, std::uint64_t bytes) {
    sum.peers += bytes;
    if (plugin_support::is_scdn_kind(link))
        sum.scdn += bytes;
    else if (plugin_support::is_dcdn_kind(link))
        sum.dcdn += bytes;
    else if (plugin_support::is_relay_kind(link))
        sum.relay += bytes;
}

} // namespace

gcid_level delivered_bytes::get_gcid_level() const {
    if (peers != 0 || bt != 0 || emule != 0) return gcid_from_peers;
    return only_server.empty() ? gcid_from_several_servers : gcid_from_one_server;
}

delivered_bytes sum_delivered(const std::vector<std::pair<std::string, std::uint64_t>>& totals,
                              std::string_view origin_url) {
    delivered_bytes sum;
    std::size_t sources = 0;
    for (const auto& [url, bytes] : totals) {
        if (bytes == 0) continue;
        ++sources;
        const int kind = plugin_support::get_link_kind(url);
        sum.only_server = sources == 1 && kind == server_link ? url : std::string();
        if (url == origin_url)
            sum.origin += bytes;
        else if (kind == server_link)
            sum.other_servers += bytes;
        else if (kind == peer_link)
            add_peer(sum, url, bytes);
        else
            (kind == bt_link ? sum.bt : sum.emule) += bytes;
    }
    return sum;
}

} // namespace ferrant
