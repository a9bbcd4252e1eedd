// What a popup shows: a title, a text and a close button on its skin.
#pragma once

#include "client/notice/notice_skin.h"
#include "client/notice/wrapped_text.h"

#include <QWidget>

namespace client {

// Its size is that of the whole popup: the skin's, or higher if the texts need it.
class notice_page : public QWidget {
    Q_OBJECT

public:
    explicit notice_page(QPixmap skin, QWidget* parent = nullptr);

    // The height stays a whole number of slide steps. Only a text that needs more than the maximum is cut.
    void SetTexts(const QString& title, const QString& body, int max_height);

Q_SIGNALS:
    void clicked(); // on the text
    void close_clicked();

private:
    class close_button;
    class text_area;

    void paintEvent(QPaintEvent* event) override;

    const notice_skin skin_;
    wrapped_text title_;
    text_area* const text_;
    close_button* const close_;
};

} // namespace client
