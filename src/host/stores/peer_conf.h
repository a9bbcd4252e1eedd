#pragma once

#include "host/stores/setting.h"
#include "host/stores/signed_store.h"

namespace pindrel {

// The configuration that the tracker agent receives from its servers, kept between runs as plain text in
// "pconf.ini". It is saved only when a client requests that.
class peer_conf final : public signed_store {
public:
    peer_conf();
    peer_conf(std::string file, const setting& settings);

private:
    // Omits entries that would be parsed back differently: names and values come from servers.
    std::string encode(const value_sections& sections) const override;
    std::optional<value_sections> decode(std::string_view bytes) const override;
};

} // namespace pindrel
