// The registry keys through which the page's library is found. Those of the virtual disk, which name the
// page, are written by the program.
#pragma once

namespace pellory {

// Each returns false if the registry cannot be changed.
bool register_page();
bool unregister_page();

} // namespace pellory
