#pragma once

#include <string_view>

// The class name and title of the program's hidden main window. The window exists exactly while the program
// runs.
inline constexpr std::string_view main_window_name = "QuickmereWindow_{5357B3B3-D539-431a-9634-AEABEFD4E66A}";
