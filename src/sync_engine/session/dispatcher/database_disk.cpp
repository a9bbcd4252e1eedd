#include "sync_engine/session/dispatcher/database_disk.h"

#include "platform/files/volume.h"

namespace halvesta {
namespace {

constexpr std::uint64_t least_room = 1 << 20;

std::uint64_t free_space(const file_path& folder) {
    const auto volume = platform::get_volume_info(folder.utf8());
    return volume ? volume->free_space : 0;
}

} // namespace

void database_disk::note_full(const file_path& folder) {
    folder_ = folder;
    room_needed_ = 2 * free_space(folder) + least_room;
}

bool database_disk::has_room_again() {
    if (!is_full() || free_space(folder_) < room_needed_) return false;
    room_needed_ = 0;
    return true;
}

} // namespace halvesta
