#include "sync_engine/session/dispatcher/database_disk.h"

#include "platform/files/volume.h"

#include <algorithm>

namespace halvesta {
namespace {

// In bytes. A full disk may still show gigabytes, as Btrfs does, and then twice as many would never come.
constexpr std::uint64_t min_growth = 1 << 20;
constexpr std::uint64_t max_growth = 64 << 20;

std::uint64_t free_space(const file_path& folder) {
    const auto volume = platform::get_volume_info(folder.utf8());
    return volume ? volume->free_space : 0;
}

} // namespace

void database_disk::note_full(const file_path& folder) {
    if (!is_full()) folder_ = folder;
    const std::uint64_t room = free_space(folder_);
    const std::uint64_t needed = room + std::clamp(room, min_growth, max_growth);
    // Somebody may have made room since the failure, so the least that was seen counts.
    room_needed_ = is_full() ? std::min(room_needed_, needed) : needed;
}

bool database_disk::has_room_again() {
    if (!is_full() || free_space(folder_) < room_needed_) return false;
    room_needed_ = 0;
    return true;
}

} // namespace halvesta
