// Encrypted folders (fscrypt). Private to the platform layer.
#pragma once

namespace platform {

// Returns true unless the names in an encrypted folder can be found. While its key is missing, the kernel
// lists scrambled names, and looks up the real ones in vain.
bool is_locked(int parent, const char* name);

} // namespace platform
