#pragma once

#include <string_view>

namespace client {

// Opens a page of the service's web site in the browser: "/html/jump.html" with this value, which names it.
// Nothing tells the site who the user is, because all users of the computer can read a browser's arguments.
void open_web_page(std::string_view page);
void open_forum();

} // namespace client
