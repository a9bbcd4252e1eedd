#include "platform/files/internal/folder_key.h"

#include "platform/internal/descriptor.h"

#include <algorithm>
#include <cerrno>
#include <fcntl.h>
#include <linux/fscrypt.h>
#include <sys/ioctl.h>

namespace platform {
namespace {

// Returns true if the folder's key was added to its volume.
bool has_key(int folder) {
    fscrypt_get_policy_ex_arg found{.policy_size = sizeof found.policy, .policy = {}};
    if (ioctl(folder, FS_IOC_GET_ENCRYPTION_POLICY_EX, &found) != 0) return false;
    fscrypt_get_key_status_arg key{};
    if (found.policy.version == FSCRYPT_POLICY_V1) {
        key.key_spec.type = FSCRYPT_KEY_SPEC_TYPE_DESCRIPTOR;
        std::ranges::copy(found.policy.v1.master_key_descriptor, key.key_spec.u.descriptor);
    } else {
        key.key_spec.type = FSCRYPT_KEY_SPEC_TYPE_IDENTIFIER;
        std::ranges::copy(found.policy.v2.master_key_identifier, key.key_spec.u.identifier);
    }
    return ioctl(folder, FS_IOC_GET_ENCRYPTION_KEY_STATUS, &key) == 0 &&
           key.status == FSCRYPT_KEY_STATUS_PRESENT;
}

} // namespace

// Policies of version 1 may also find their key in the session's keyring, of which the volume does not know.
// Then an unnamed file can be created in the folder. Who may not create any cannot tell.
bool is_locked(int parent, const char* name) {
    const unique_descriptor folder(openat(parent, name, O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (folder && has_key(folder.get())) return false;
    const unique_descriptor unnamed(openat(parent, name, O_TMPFILE | O_WRONLY | O_CLOEXEC, 0600));
    return !unnamed && (errno == ENOKEY || errno == EACCES || errno == EROFS);
}

} // namespace platform
