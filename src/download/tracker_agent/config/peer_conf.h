#pragma once

#include "interfaces/host/peer_conf.h"
#include "plugin_support/host_access/stored_values.h"

namespace corvale {

// The peer's configuration, which the configuration server sets.
class peer_conf : public plugin_support::stored_values {
public:
    peer_conf() = default;
    explicit peer_conf(com_ptr<IPeerConf> service)
        : stored_values(service.get()), service_(std::move(service)) {}

    void save() const {
        if (service_) service_->Save();
    }

private:
    com_ptr<IPeerConf> service_;
};
inline peer_conf module_peer_conf; // from Load to Unload

} // namespace corvale
