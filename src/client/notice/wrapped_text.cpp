/*
 * Lets QTextLayout break a text once, keeps the lines as plain strings with a common height, and
 * draws them from these.
 */
#include "client/notice/wrapped_text.h"

#include <QFontMetrics>
#include <QPainter>
#include <QTextLayout>
#include <algorithm>
#include <cmath>

namespace client {

wrapped_text::wrapped_text(QString text, const QFont& font, int width, int max_height) : font_(font) {
    // QTextLayout breaks at a line separator, not at '\n'. This comes before the layout, whose
    // positions are used to cut `text`.
    text.remove('\r').replace('\n', QChar::LineSeparator);
    QTextLayout layout(text, font);
    QTextOption option;
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    layout.setTextOption(option);

    layout.beginLayout();
    for (QTextLine line = layout.createLine(); line.isValid(); line = layout.createLine()) {
        line.setLineWidth(width);
        const int ascent = std::max(ascent_, static_cast<int>(std::ceil(line.ascent())));
        const int line_height = std::max(line_height_, ascent + static_cast<int>(std::ceil(line.descent())));
        // The first line is taken even if it is too high. With lines of 15 and a maximum of 50,
        // three fit, and a fourth would need 60.
        if (!lines_.empty() && (lines_.size() + 1) * line_height > max_height) {
            const QString rest =
                lines_.back() + text.mid(line.textStart()).replace(QChar::LineSeparator, ' ');
            // The last line kept is joined with all that follows, and the whole is cut to the
            // width.
            lines_.back() = QFontMetrics(font).elidedText(rest, Qt::ElideRight, width);
            break;
        }
        ascent_ = ascent;
        line_height_ = line_height;
        lines_.append(text.mid(line.textStart(), line.textLength()));
    }
    layout.endLayout();
}

void wrapped_text::draw(QPainter& painter, QPoint top_left) const {
    painter.setFont(font_);
    // drawText() takes the baseline, not the top: from y 10, with an ascent of 12 and lines of 15,
    // the lines are drawn at 22 and 37.
    QPoint baseline = top_left + QPoint(0, ascent_);
    for (const QString& line : lines_) {
        painter.drawText(baseline, line);
        baseline.ry() += line_height_;
    }
}

} // namespace client
