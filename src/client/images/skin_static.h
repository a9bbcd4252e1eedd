// Text in a colour of its own, such as the line of a dialog that shows errors in red.
#pragma once

#include <QLabel>

namespace client {

// Shows its text as it is: never as markup, and `&` is an ordinary character.
class CSkinXStatic : public QLabel {
    Q_OBJECT

public:
    explicit CSkinXStatic(QWidget* parent = nullptr);

    void SetTextColor(const QColor& color); // an invalid colour stands for the desktop's own
};

} // namespace client
