#include "hub_file.h"

#include "plugin_support/text/hex.h"
#include "test_hub.h"

#include <fstream>

namespace ferrant {
namespace {

std::string hex(const content_id& id) {
    return plugin_support::bytes20_to_hex_lower(id.data());
}

content_id parse_id(const std::string& digits) {
    content_id id;
    if (!plugin_support::hex_to_bytes(id.data(), id.size(), digits))
        throw std::runtime_error("not a hub file");
    return id;
}

} // namespace

// Each line has a name and a value.
void write_hub_file(const std::string& native_path, const hub_info& info,
                    const std::vector<std::string>& mirrors) {
    std::ofstream file(native_path);
    file << "size " << info.file_size << "\nlevel " << info.gcid_level << "\ncid " << hex(info.cid.value())
         << "\ngcid " << hex(info.gcid.value()) << '\n';
    for (const content_id& id : info.bcids) file << "bcid " << hex(id) << '\n';
    for (const std::string& url : mirrors) file << "mirror " << url << '\n';
}

hub_info read_hub_file(const std::string& native_path) {
    hub_info info;
    std::ifstream file(native_path);
    for (std::string name, value; file >> name >> value;) {
        if (name == "size") info.file_size = std::stoull(value);
        if (name == "level") info.gcid_level = std::stoi(value);
        if (name == "cid") info.cid = parse_id(value);
        if (name == "gcid") info.gcid = parse_id(value);
        if (name == "bcid") info.bcids.push_back(parse_id(value));
        if (name == "mirror") info.resources.push_back(mirror_at(value));
    }
    info.block_size = calc_block_size(info.file_size);
    return info;
}

} // namespace ferrant
