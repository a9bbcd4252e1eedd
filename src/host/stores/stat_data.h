#pragma once

#include "host/stores/setting.h"
#include "host/stores/signed_store.h"

namespace pindrel {

// The persistent values of the plug-ins and the main program, in "norvek.dat". The destructor saves any
// unsaved changes.
class stat_data final : public signed_store {
public:
    stat_data();
    stat_data(std::string file, const setting& settings);
    ~stat_data();

private:
    std::string encode(const value_sections& sections) const override;
    std::optional<value_sections> decode(std::string_view bytes) const override;

    const std::string file_key_;
};

} // namespace pindrel
