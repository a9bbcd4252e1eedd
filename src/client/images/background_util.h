// The picture behind the buttons of a skinned window.
#pragma once

#include <QPixmap>
#include <string_view>

class QPainter;

namespace client {

// A base class of windows that draw such a picture.
class CBackgroundUtil {
public:
    virtual ~CBackgroundUtil() = default;

    // Replaces the picture by one of the images folder. An empty name only removes it. Returns false, and has
    // no picture, if the file cannot be read.
    bool LoadBackground(std::string_view file);

    // Draws the picture at this height of the window. Returns false if there is none.
    bool DrawButtonBar(QPainter& painter, int top) const;

private:
    QPixmap background_;
};

} // namespace client
