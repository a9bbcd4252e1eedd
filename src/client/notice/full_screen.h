// Whether a film, a game or a presentation fills the screen.
#pragma once

struct xcb_connection_t;

namespace client {

// Returns false where the desktop does not say, as under Wayland.
bool IsFullScreenAppRunning();

// Returns true if the active window of this X server is in full screen.
bool is_active_window_full_screen(xcb_connection_t* server);

} // namespace client
