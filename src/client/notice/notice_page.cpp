#include "client/notice/notice_page.h"

#include "client/notice/slide_path.h"
#include "client/text/locale.h"

#include <QAbstractButton>
#include <QApplication>
#include <QPainter>

namespace client {
namespace {

constexpr QRect title_place(35, 8, 169, 25);
constexpr int text_left = 25, text_width = 181, text_bottom_margin = 1;
constexpr QPoint close_place(205, 8);

constexpr QColor title_color(103, 166, 218), text_color(146, 146, 146);

QFont notice_font(QFont::Weight weight) {
    QFont font = QApplication::font();
    font.setFamilies({"Tahoma", font.family()});
    font.setPointSize(9);
    font.setWeight(weight);
    return font;
}

} // namespace

class notice_page::close_button : public QAbstractButton {
public:
    close_button(const notice_skin& skin, QWidget* parent) : QAbstractButton(parent), skin_(skin) {
        constexpr int close_text = 411;
        setAccessibleName(LoadLocaleString(close_text));
        setAttribute(Qt::WA_Hover); // paints it again when the mouse enters and leaves
        setCursor(Qt::PointingHandCursor);
        setGeometry({close_place, notice_skin::button_size});
    }

private:
    void paintEvent(QPaintEvent*) override {
        // A pressed button that the mouse leaves counts as under it until the release.
        const bool under_mouse = underMouse() && QGuiApplication::mouseButtons() == Qt::NoButton;
        QPainter painter(this);
        skin_.draw_close_button(painter, isDown()      ? notice_skin::button::pressed
                                         : under_mouse ? notice_skin::button::under_mouse
                                                       : notice_skin::button::normal);
    }

    const notice_skin& skin_;
};

// The text is clicked as a whole. It is not the button's own, in which `&` would mark a shortcut.
class notice_page::text_area : public QAbstractButton {
public:
    explicit text_area(QWidget* parent) : QAbstractButton(parent) { setCursor(Qt::PointingHandCursor); }

    // Returns the height that the text needs.
    int set(const QString& text, int max_height) {
        text_ = wrapped_text(text, notice_font(QFont::Normal), text_width, max_height);
        setAccessibleName(text);
        update();
        return text_.height();
    }

private:
    void paintEvent(QPaintEvent*) override {
        QPainter painter(this);
        painter.setPen(text_color);
        text_.draw(painter, {0, 0});
    }

    wrapped_text text_;
};

notice_page::notice_page(QPixmap skin, QWidget* parent)
    : QWidget(parent), skin_(std::move(skin)), text_(new text_area(this)),
      close_(new close_button(skin_, this)) {
    connect(text_, &QAbstractButton::clicked, this, &notice_page::clicked);
    connect(close_, &QAbstractButton::clicked, this, &notice_page::close_clicked);
}

void notice_page::SetTexts(const QString& title, const QString& body, int max_height) {
    constexpr int step = slide_path::step;
    max_height -= max_height % step;

    title_ = wrapped_text(title, notice_font(QFont::Bold), title_place.width(), max_height / 2);
    const int text_top = title_place.top() + std::max(title_place.height(), title_.height());
    const int text_height = text_->set(body, max_height - text_top - text_bottom_margin);
    const int needed = text_top + text_height + text_bottom_margin;
    const int height = std::max(notice_skin::height, (needed + step - 1) / step * step);

    text_->setGeometry(text_left, text_top, text_width, height - text_top - text_bottom_margin);
    resize(notice_skin::width, height);
    update();
}

void notice_page::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    skin_.draw_background(painter, height());
    painter.setPen(title_color);
    title_.draw(painter, title_place.topLeft());
}

} // namespace client
