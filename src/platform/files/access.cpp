#include "platform/files/access.h"

#include "platform/files/file_info.h"
#include "platform/files/path.h"
#include "platform/internal/errno_table.h"

#include <acl/libacl.h>
#include <cerrno>
#include <memory>
#include <sys/stat.h>
#include <type_traits>

namespace platform {

bool grant_full_access(std::string_view path) {
    const auto info = get_file_info(path);
    const auto native = native_path(path);
    if (!info || !native) return false;
    const std::unique_ptr<std::remove_pointer_t<acl_t>, decltype(&acl_free)> everybody(acl_from_mode(0777),
                                                                                       acl_free);
    const auto set = [&](acl_type_t type) {
        return acl_set_file(native->c_str(), type, everybody.get()) == 0 || fail_with_file_error();
    };
    if (!everybody) return fail_with_file_error();
    return (!info->is_directory() || set(ACL_TYPE_DEFAULT)) && set(ACL_TYPE_ACCESS);
}

bool restrict_to_owner(std::string_view path) {
    const auto native = native_path(path);
    if (!native) return false;
    struct stat status;
    if (stat(native->c_str(), &status) != 0) return fail_with_file_error();
    if (S_ISDIR(status.st_mode) && acl_delete_def_file(native->c_str()) != 0 && errno != EOPNOTSUPP)
        return fail_with_file_error();
    // The group's bits are also the mask of an access control list, so its entries lose their rights too.
    constexpr mode_t others = S_ISGID | 077;
    return (status.st_mode & others) == 0 || chmod(native->c_str(), status.st_mode & 07777 & ~others) == 0 ||
           fail_with_file_error();
}

bool copy_permissions(std::string_view from, std::string_view to) {
    const auto source = native_path(from);
    const auto target = native_path(to);
    if (!source || !target) return false;
    struct stat status;
    return (stat(source->c_str(), &status) == 0 && chmod(target->c_str(), status.st_mode & 0777) == 0) ||
           fail_with_file_error();
}

} // namespace platform
