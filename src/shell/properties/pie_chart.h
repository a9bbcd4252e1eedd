#pragma once

#include <QWidget>

namespace pellory {

inline constexpr QColor used_color(0, 0, 255), free_color(255, 0, 255);

// Shows how much of the space is used, as a pie that fills the widget. The used part begins at three o'clock
// and grows counter-clockwise.
class CPieChart : public QWidget {
public:
    void SetUsedShare(int percent); // kept within 0 to 100

private:
    void paintEvent(QPaintEvent* event) override;

    int used_share_ = 0;
};

// A rectangle in the colour of one part of the pie, beside the text about it.
class CCheckBtn : public QWidget {
public:
    explicit CCheckBtn(QColor color) : color_(color) {}

private:
    void paintEvent(QPaintEvent* event) override;

    const QColor color_;
};

} // namespace pellory
