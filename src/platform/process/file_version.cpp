#include "platform/error.h"
#include "platform/files/internal/native_place.h"
#include "platform/internal/errno_table.h"
#include "platform/process/module.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <elf.h>
#include <span>

// The file is untrusted, so every size in it is checked against what was actually read.
namespace platform {
namespace {

constexpr std::string_view note_owner{"Norvek", 7}; // a note's name includes its NUL
constexpr std::uint32_t version_note = 1;
constexpr std::size_t max_notes_size = 4096;

template <class T>
bool read_at(const unique_descriptor& file, std::uint64_t position, T& out) {
    return pread(file.get(), &out, sizeof out, static_cast<off_t>(position)) == sizeof out;
}

std::optional<file_version> find_version(std::span<const char> notes) {
    const auto padded = [](std::size_t size) { return (size + 3) / 4 * 4; };
    for (Elf64_Nhdr head; notes.size() >= sizeof head;) {
        std::memcpy(&head, notes.data(), sizeof head);
        notes = notes.subspan(sizeof head);
        const std::size_t name_size = padded(head.n_namesz);
        const std::size_t size = name_size + padded(head.n_descsz);
        if (size > notes.size()) break;
        file_version version;
        if (head.n_type == version_note && head.n_descsz == sizeof version &&
            std::string_view(notes.data(), head.n_namesz) == note_owner) {
            std::memcpy(&version, notes.data() + name_size, sizeof version);
            return version;
        }
        notes = notes.subspan(size);
    }
    return std::nullopt;
}

std::optional<file_version> find_version(const unique_descriptor& file) {
    Elf64_Ehdr head;
    if (!read_at(file, 0, head) || std::memcmp(head.e_ident, ELFMAG, SELFMAG) != 0 ||
        head.e_ident[EI_CLASS] != ELFCLASS64 || head.e_phentsize != sizeof(Elf64_Phdr))
        return std::nullopt;
    Elf64_Phdr segment;
    for (std::size_t i = 0; i < head.e_phnum && read_at(file, head.e_phoff + i * sizeof segment, segment);
         ++i) {
        if (segment.p_type != PT_NOTE) continue;
        std::array<char, max_notes_size> notes;
        const ssize_t length = pread(file.get(), notes.data(), std::min(notes.size(), segment.p_filesz),
                                     static_cast<off_t>(segment.p_offset));
        if (length <= 0) continue;
        if (const auto version = find_version({notes.data(), static_cast<std::size_t>(length)}))
            return version;
    }
    return std::nullopt;
}

} // namespace

std::optional<file_version> read_file_version(std::string_view file) {
    const auto place = locate(library_path(file));
    if (!place) return std::nullopt;
    // O_NONBLOCK, because opening a pipe must not wait for its other end.
    const unique_descriptor opened(openat(place->folder(), place->name(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!opened) {
        fail_with_file_error();
        return std::nullopt;
    }
    const auto version = find_version(opened);
    if (!version) set_last_error(resource_not_found);
    return version;
}

} // namespace platform
