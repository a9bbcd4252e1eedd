#include "platform/files/internal/program_folder.h"

#include "platform/files/path.h"

namespace platform {

std::optional<std::string> program_folder() {
    const auto base = find_folder(known_folder::user_data);
    return base ? std::optional(*base + "\\Norvek Network\\Norvek") : std::nullopt;
}

} // namespace platform
