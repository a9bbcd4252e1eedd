#include "platform/files/access.h"

#include "platform/files/file_info.h"
#include "platform/files/internal/file_access.h"
#include "platform/files/internal/file_copy.h"
#include "platform/files/internal/native_place.h"
#include "platform/files/path.h"
#include "platform/internal/descriptor.h"
#include "platform/internal/errno_table.h"

#include <acl/libacl.h>
#include <cerrno>
#include <fcntl.h>
#include <memory>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <type_traits>
#include <unistd.h>

namespace platform {
namespace {

using access_list = std::unique_ptr<std::remove_pointer_t<acl_t>, decltype(&acl_free)>;

constexpr acl_perm_t all_rights[] = {ACL_READ, ACL_WRITE, ACL_EXECUTE}; // with the values of a mode's bits
constexpr auto same_group = static_cast<gid_t>(-1);

// Returns null with errno set on failure.
access_list read_list(const std::string& file, acl_type_t type) {
    return {acl_get_file(file.c_str(), type), acl_free};
}

bool give_group(const std::string& file, gid_t group) {
    return group == same_group || chown(file.c_str(), static_cast<uid_t>(-1), group) == 0;
}

// Returns true if that is why a call has failed: the volume has no lists, or the list names users or groups
// that this process cannot name, as in a container.
bool cannot_keep_list() {
    return errno == EOPNOTSUPP || errno == EINVAL;
}

// Returns the list of a file, or what its mode says if there is none. Returns null with errno set on failure.
access_list read_access(const std::string& file, mode_t mode) {
    access_list list = read_list(file, ACL_TYPE_ACCESS);
    if (!list && cannot_keep_list()) list.reset(acl_from_mode(mode));
    return list;
}

// Returns the rights of the file's group or of all others.
acl_permset_t find_rights(const access_list& list, acl_tag_t wanted) {
    acl_entry_t entry;
    acl_tag_t tag;
    acl_permset_t rights = nullptr;
    for (int which = ACL_FIRST_ENTRY; acl_get_entry(list.get(), which, &entry) == 1; which = ACL_NEXT_ENTRY)
        if (acl_get_tag_type(entry, &tag) == 0 && tag == wanted) acl_get_permset(entry, &rights);
    return rights;
}

// Returns what the list gives to the owner, the file's group and all others.
mode_t to_mode(const access_list& list) {
    mode_t mode = 0;
    acl_equiv_mode(list.get(), &mode); // with the rights of all whom the list names in the group's place
    for (const acl_perm_t right : all_rights)
        if (acl_get_perm(find_rights(list, ACL_GROUP_OBJ), right) != 1) mode &= ~(right << 3);
    return mode;
}

// Sets the group and the list. A process may not give a file to any group, and one that the rights are not
// meant for gets only those of all others.
bool set_access(const std::string& file, gid_t group, const access_list& list) {
    if (!give_group(file, group))
        for (const acl_perm_t right : all_rights)
            if (acl_get_perm(find_rights(list, ACL_OTHER), right) != 1)
                acl_delete_perm(find_rights(list, ACL_GROUP_OBJ), right);
    return acl_set_file(file.c_str(), ACL_TYPE_ACCESS, list.get()) == 0 ||
           (cannot_keep_list() && chmod(file.c_str(), to_mode(list)) == 0);
}

// Gives a folder what another one passes on to what is created in it.
bool copy_inheritance(const std::string& from, mode_t mode, const std::string& to) {
    if (chmod(to.c_str(), mode & 03777) != 0) return false;
    const access_list list = read_list(from, ACL_TYPE_DEFAULT);
    return (list && acl_set_file(to.c_str(), ACL_TYPE_DEFAULT, list.get()) == 0) || cannot_keep_list();
}

// Opens a file or folder, without needing any permission for it. Through link_to() its own can then be read
// and changed, whatever has taken its name meanwhile. On failure the reason is in last_error().
unique_descriptor hold(const path_argument& path) {
    const auto place = locate(path);
    if (!place) return {};
    unique_descriptor held = place->open(O_PATH);
    if (!held) fail_with_file_error();
    return held;
}

// Opens a folder for which is_own_folder() is true. On failure the reason is in last_error().
unique_descriptor hold_own_folder(native_place& place) {
    unique_descriptor folder;
    if (place.exists()) folder = place.open(O_PATH | O_DIRECTORY | O_NOFOLLOW);
    if (folder && place.belongs_to_user(folder.get())) return folder;
    report(place.exists() ? access_denied : file_not_found);
    return {};
}

// Returns true if what is created in the folder gets an access control list from it.
bool passes_on_list(const native_place& folder) {
    const std::string start = folder.folder() == AT_FDCWD ? "" : link_to(folder.folder()) + '/';
    return lgetxattr((start + folder.name()).c_str(), "system.posix_acl_default", nullptr, 0) > 0;
}

// Does what restrict_to_owner does, with an open file or folder.
bool restrict_opened(int opened) {
    const std::string file = link_to(opened);
    struct stat status;
    if (fstat(opened, &status) != 0) return fail_with_file_error();
    if (S_ISDIR(status.st_mode)) {
        const access_list passed_on = read_list(file, ACL_TYPE_DEFAULT);
        const bool has_none = passed_on ? acl_entries(passed_on.get()) == 0 : errno == EOPNOTSUPP;
        if (!has_none && acl_delete_def_file(file.c_str()) != 0) return fail_with_file_error();
    }
    // The group's bits are also the mask of an access control list, so its entries lose their rights too.
    constexpr mode_t others = S_ISGID | 077;
    return (status.st_mode & others) == 0 || chmod(file.c_str(), status.st_mode & 07777 & ~others) == 0 ||
           fail_with_file_error();
}

// Takes from a program the right to run as its owner or group.
bool drop_special_bits(const std::string& file) {
    struct stat status;
    if (stat(file.c_str(), &status) != 0) return false;
    return (status.st_mode & 07000) == 0 || chmod(file.c_str(), status.st_mode & 0777) == 0;
}

} // namespace

bool copy_access(const std::string& from, const std::string& to) {
    struct stat source, target;
    if (stat(from.c_str(), &source) != 0 || stat(to.c_str(), &target) != 0) return false;
    if (S_ISDIR(source.st_mode) && !copy_inheritance(from, source.st_mode, to)) return false;
    const access_list wanted = read_access(from, source.st_mode), present = read_access(to, target.st_mode);
    if (!wanted || !present) return false;
    // Where a volume gives all files the same, often only root may set it.
    return (source.st_gid == target.st_gid && acl_cmp(wanted.get(), present.get()) == 0) ||
           set_access(to, source.st_gid, wanted);
}

mode_t mode_without_list(int file, mode_t mode) {
    const access_list list(acl_get_fd(file), acl_free);
    return list ? to_mode(list) : mode & 0777;
}

bool grant_full_access(std::string_view path) {
    const auto info = get_file_info(path);
    const auto native = native_path(path);
    if (!info || !native) return false;
    const access_list everybody(acl_from_mode(0777), acl_free);
    const auto set = [&](acl_type_t type) {
        return acl_set_file(native->c_str(), type, everybody.get()) == 0 || fail_with_file_error();
    };
    if (!everybody) return fail_with_file_error();
    return (!info->is_directory() || set(ACL_TYPE_DEFAULT)) && set(ACL_TYPE_ACCESS);
}

bool restrict_to_owner(const path_argument& path) {
    const unique_descriptor held = hold(path);
    return held && restrict_opened(held.get());
}

bool is_own_folder(const path_argument& path) {
    auto place = locate(path);
    return place && (place->is_private_folder() || hold_own_folder(*place));
}

bool close_own_folder(const path_argument& path) {
    auto place = locate(path);
    if (!place) return false;
    if (place->is_private_folder() && !passes_on_list(*place)) return true;
    const unique_descriptor folder = hold_own_folder(*place);
    if (folder) restrict_opened(folder.get());
    return static_cast<bool>(folder);
}

bool copy_permissions(const path_argument& from, const path_argument& to) {
    const unique_descriptor source = hold(from);
    if (!source) return false;
    const unique_descriptor target = hold(to);
    return target && (copy_access(link_to(source.get()), link_to(target.get())) || fail_with_file_error());
}

// Only a new file shows what the process's mask and the folder make of a mode.
bool reset_permissions(const path_argument& path) {
    const auto place = locate(path);
    if (!place) return false;
    const unique_descriptor opened = place->open(O_RDONLY | O_NOFOLLOW | O_NONBLOCK);
    struct stat status;
    if (!opened || fstat(opened.get(), &status) != 0) return fail_with_file_error();
    if (status.st_nlink > 1) return report(sharing_violation);
    const std::string sample = temporary_beside(place->name());
    const unique_descriptor made(openat(place->folder(), sample.c_str(),
                                        O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC,
                                        mode_without_list(opened.get(), status.st_mode)));
    if (!made) return fail_with_file_error();
    const std::string file = link_to(opened.get());
    const bool is_reset =
        (copy_access(link_to(made.get()), file) && drop_special_bits(file)) || fail_with_file_error();
    unlinkat(place->folder(), sample.c_str(), 0);
    return is_reset;
}

std::optional<std::uint32_t> get_copy_mode(const path_argument& path) {
    const unique_descriptor file = hold(path);
    if (!file) return std::nullopt;
    struct stat status;
    if (fstat(file.get(), &status) == 0) return status.st_mode & 0777;
    fail_with_file_error();
    return std::nullopt;
}

bool inherit_permissions(const path_argument& folder, const path_argument& file, std::uint32_t mode) {
    const unique_descriptor source = hold(folder);
    if (!source) return false;
    const unique_descriptor target = hold(file);
    if (!target) return false;
    const std::string from = link_to(source.get()), to = link_to(target.get());
    struct stat status;
    if (stat(from.c_str(), &status) != 0) return fail_with_file_error();
    const gid_t group = status.st_mode & S_ISGID ? status.st_gid : same_group;
    const access_list list = read_list(from, ACL_TYPE_DEFAULT);
    if (!list && !cannot_keep_list()) return fail_with_file_error();
    if (!list || acl_entries(list.get()) == 0) {
        give_group(to, group); // or it keeps the one that it has anywhere else
        return true;
    }
    // The mode limits the list as it does when a file is created.
    return (set_access(to, group, list) && stat(to.c_str(), &status) == 0 &&
            chmod(to.c_str(), status.st_mode & mode) == 0) ||
           fail_with_file_error();
}

} // namespace platform
