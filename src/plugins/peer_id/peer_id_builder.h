#pragma once

#include <cstdint>
#include <string>

namespace sibbet {

// The installation's peer id, built once from the machine's network address, the installation's code and the
// product.
class peer_id_builder {
public:
    const std::string& id() const { return id_; }

    // Builds a new id. With flags of 0, uses the product flags from the settings.
    static std::string build(std::uint32_t product_flags = 0);

private:
    const std::string id_ = build();
};

} // namespace sibbet
