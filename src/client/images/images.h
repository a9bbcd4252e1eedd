// The program's pictures, which lie in "Resources\zh-CN\Images" beside it and serve every language.
#pragma once

#include <QIcon>
#include <QPixmap>
#include <string_view>

namespace client {

// Returns the Linux path of a picture's file. An absolute path is returned unchanged.
QString image_path(std::string_view file);

// Returns a picture such as "menu-icon.png", or a null one if the file is missing or damaged. On a screen
// that is scaled up it comes from "menu-icon@2x.png", if that exists, and has a device pixel ratio of 2.
QPixmap LoadImageFromFileOrResource(std::string_view file);

// Returns the icon that is drawn in several sizes, as NAME-16.png, NAME-22.png and so on, or a null one if
// there is none.
QIcon load_icon(std::string_view name);

} // namespace client
