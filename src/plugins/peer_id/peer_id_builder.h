#pragma once

#include <cstdint>
#include <string>

namespace sibbet {

// The installation's peer id, made once from the machine's network address, a code of the installation's own,
// and the product.
class peer_id_builder {
public:
    const std::string& id() const { return id_; }

    // A fresh one; without flags, for those in the settings.
    static std::string build(std::uint32_t product_flags = 0);

private:
    const std::string id_ = build();
};

} // namespace sibbet
