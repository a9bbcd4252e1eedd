// Plain text in lines that fit into a rectangle.
#pragma once

#include <QFont>
#include <QStringList>

class QPainter;

namespace client {

class wrapped_text {
public:
    wrapped_text() = default;
    // Breaks lines between words, and inside a word that is longer than a line. A text that needs more than
    // the maximum height ends with an ellipsis.
    wrapped_text(QString text, const QFont& font, int width, int max_height);

    int height() const { return static_cast<int>(lines_.size()) * line_height_; }
    void draw(QPainter& painter, QPoint top_left) const;

private:
    QFont font_;
    QStringList lines_;
    int line_height_ = 0, ascent_ = 0; // the largest of all lines, whose characters may need different fonts
};

} // namespace client
