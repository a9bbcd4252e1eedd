#include "sync_engine/session/commands/change_commands.h"

namespace halvesta {

void update_answer::read(byte_stream& in) {
    read_field(in, result);
    if (result != 0) return;
    std::uint8_t unused;
    read_fields(in, total_space, used_space, root_version, unused, changes, urls);
}

void commit_answer::read(byte_stream& in) {
    read_field(in, result);
    if (result == 0 || result == outdated) read_fields(in, files, used_space, total_space, root_version);
}

} // namespace halvesta
