#pragma once

namespace shell {

// Registers the icons and the page with the user's file manager. Returns false, after a line on standard
// error, if a part of that fails.
bool register_extensions();
// Takes away what register_extensions has added.
bool unregister_extensions();

} // namespace shell
