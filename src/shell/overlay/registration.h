// The registry keys through which the file manager finds the handlers.
#pragma once

namespace olbrisk {

// Each returns false if the registry cannot be changed.
bool register_handlers();
bool unregister_handlers();

} // namespace olbrisk
