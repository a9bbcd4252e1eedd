#include "host/stores/stat_data.h"

#include "host/stores/stat_data_file.h"
#include "plugin_support/com/singleton.h"
#include "plugin_support/files/folders.h"

namespace pindrel {

stat_data::stat_data()
    : stat_data(plugin_support::get_app_data_dir(/*create=*/true, /*common=*/true) + "norvek.dat",
                *plugin_support::singleton_use<setting>()) {}

// Changing the salt or key makes the stored values unreadable.
stat_data::stat_data(std::string file, const setting& settings)
    : signed_store(
          {std::move(file), "_e", settings.get_string("stat_data", "signature_salt", "f8Qz3LwT0vXm6RbY")}),
      file_key_(settings.get_string("stat_data", "file_key", "3C81B2E94D07FA6C")) {
    load();
}

stat_data::~stat_data() {
    save();
}

std::string stat_data::encode(const value_sections& sections) const {
    return write_stat_data(sections, file_key_);
}

std::optional<value_sections> stat_data::decode(std::string_view bytes) const {
    return read_stat_data(bytes, file_key_);
}

} // namespace pindrel
