#include "platform/files/former_names.h"

#include "platform/files/internal/folded_names.h"
#include "platform/files/internal/folder_reader.h"
#include "platform/files/internal/native_place.h"
#include "platform/text/text.h"

#include <algorithm>
#include <cerrno>
#include <locale.h>
#include <wctype.h>

namespace platform {
namespace {

// Such disks convert each UTF-16 unit by itself, whatever the user's locale is.
char16_t convert(char16_t c, wint_t (*to_case)(wint_t, locale_t)) {
    static const locale_t unicode = newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr);
    return unicode ? static_cast<char16_t>(to_case(c, unicode)) : c;
}

std::u16string to_upper(std::string_view name) {
    std::u16string upper = to_utf16(name);
    for (char16_t& c : upper) c = convert(c, towupper_l);
    return upper;
}

// Returns the name with one letter in another case, but none of A to Z. Returns it as it is if it has no such
// letter.
std::string in_other_case(std::string_view name) {
    std::u16string other = to_utf16(name);
    for (char16_t& c : other) {
        const char16_t upper = convert(c, towupper_l);
        const char16_t changed = upper != c ? upper : convert(c, towlower_l);
        if (c < 0x80 || changed < 0x80 || changed == c) continue;
        c = changed;
        break;
    }
    return to_utf8(other);
}

// FUSE remembers for a second what it has found, also under the other spellings of a file that has gone.
bool has_gone(const native_place& place) {
    struct ::statx status{};
    return statx(place.folder(), place.name(), AT_SYMLINK_NOFOLLOW | AT_STATX_FORCE_SYNC, STATX_TYPE,
                 &status) != 0 &&
           errno == ENOENT;
}

} // namespace

bool former_names::contains(std::string_view path) {
    const std::size_t separator = path.find_last_of("\\/");
    if (is_ascii(path.substr(separator + 1))) return false;
    const auto place = locate(path);
    if (!place || !place->exists() || place->status().stx_dev_major == 0) return false; // not on a disk
    const std::string_view name = last_name(place->name());
    const std::string folder(place->name(), name.data());
    const std::string other = in_other_case(name);
    if (other == name) return false;
    if (faccessat(place->folder(), (folder + other).c_str(), F_OK, AT_SYMLINK_NOFOLLOW) != 0)
        return has_gone(*place);
    if (find_ignoring_case(place->folder(), folder, name)) return false;

    // What is remembered may be outdated on such a disk. So only reading the folder proves that the name has
    // gone.
    const auto [known, is_new] = folders_.try_emplace(std::string(path.substr(0, separator)));
    listing& names = known->second;
    if (is_new) {
        const unique_descriptor opened = place->open_parent(O_RDONLY | O_DIRECTORY);
        const auto add = [&](std::string_view listed, unsigned char) {
            names.emplace(to_upper(listed), listed);
        };
        if (!opened || !read_names(opened.get(), add)) names.clear();
    }
    const auto [begin, end] = names.equal_range(to_upper(name));
    return begin != end && std::none_of(begin, end, [&](const auto& listed) {
               return equal_ignoring_case(listed.second, name);
           });
}

} // namespace platform
