#pragma once

#include "host/stores/setting.h"
#include "host/stores/signed_store.h"

namespace pindrel {

// What the tracker agent was told by its servers and keeps between runs, as plain text in "pconf.ini". It is
// saved when a client asks for it, and at no other time.
class peer_conf final : public signed_store {
public:
    peer_conf();
    peer_conf(std::string file, const setting& settings);

private:
    // Leaves out entries that could be read back as others: names and values come from servers.
    std::string encode(const value_sections& sections) const override;
    std::optional<value_sections> decode(std::string_view bytes) const override;
};

} // namespace pindrel
