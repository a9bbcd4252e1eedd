#include "client/dialogs/guide/guide_wizard.h"

#include "client/dialogs/common/dialog_tools.h"
#include "client/dialogs/common/option_banner.h"
#include "client/text/locale.h"

#include <QPainter>
#include <QVBoxLayout>

namespace client {
namespace {

namespace text_id {
enum : std::uint32_t {
    notices = 319, // one for each of the first steps
    close_question = 322,
    title = 570,
    headings = 571,
    sentences = 581,
};
} // namespace text_id

constexpr int step_count = 6;
constexpr int notice_count = 2;
constexpr int margin = 16;

QWidget* make_step(int index) {
    auto* const picture = with_id(new COptionBanner, 1088 + index);
    picture->SetImage("step_" + std::to_string(index + 1) + ".png", 524, 314);
    auto* const heading = new QLabel(LoadLocaleString(text_id::headings + index));
    QFont font = heading->font();
    font.setPointSizeF(font.pointSizeF() * 1.4);
    font.setBold(true);
    heading->setFont(font);
    auto* const sentence = new QLabel(LoadLocaleString(text_id::sentences + index));
    for (QLabel* const text : {heading, sentence}) text->setWordWrap(true);

    auto* const step = new QWidget;
    auto* const layout = new QVBoxLayout(step);
    layout->setContentsMargins(margin, margin, margin, margin);
    layout->addWidget(picture, 0, Qt::AlignHCenter);
    layout->addWidget(heading);
    layout->addWidget(sentence);
    layout->addStretch();
    return step;
}

} // namespace

CGuideWizard::CGuideWizard(program& owner)
    : program_(owner), steps_(with_id(new QStackedWidget, 1076)), button_bar_(new QWidget),
      back_(with_id(new QPushButton(LoadLocaleString(shared_text::back)), 1072)),
      next_(with_id(new QPushButton(LoadLocaleString(shared_text::next)), 1073)),
      finish_(with_id(new QPushButton(LoadLocaleString(shared_text::finish)), 1074)) {
    setWindowTitle(LoadLocaleString(text_id::title));
    LoadBackground("btn_bg.bmp");
    for (int index = 0; index < step_count; ++index) steps_->addWidget(make_step(index));
    auto* const buttons = new QHBoxLayout(button_bar_);
    buttons->setContentsMargins(margin, margin / 2, margin, margin / 2);
    buttons->addStretch();
    for (QPushButton* const button : {back_, next_, finish_}) buttons->addWidget(button);
    auto* const layout = new QVBoxLayout(this);
    layout->setContentsMargins({});
    layout->setSpacing(0);
    layout->addWidget(steps_);
    layout->addWidget(button_bar_);

    connect(back_, &QPushButton::clicked, this, [this] { show_step(steps_->currentIndex() - 1); });
    connect(next_, &QPushButton::clicked, this, &CGuideWizard::on_next);
    connect(finish_, &QPushButton::clicked, this, &QDialog::accept);
    show_step(0);
}

void CGuideWizard::reject() {
    ask(
        *this, LoadLocaleString(text_id::close_question), [this] { QDialog::reject(); },
        QMessageBox::Information);
}

void CGuideWizard::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    DrawButtonBar(painter, button_bar_->y());
}

void CGuideWizard::show_step(int index) {
    const bool is_last = index == step_count - 1;
    steps_->setCurrentIndex(index);
    back_->setVisible(index > 0 && !is_last);
    next_->setVisible(!is_last);
    finish_->setVisible(is_last);
    QPushButton* const leads_on = is_last ? finish_ : next_;
    leads_on->setDefault(true);
    leads_on->setFocus();
}

void CGuideWizard::on_next() {
    constexpr int notice_time = 20'000;
    const int index = steps_->currentIndex();
    if (index < notice_count)
        program_.notices.ShowTaskbarNotify(LoadLocaleString(shared_text::notice_title),
                                           LoadLocaleString(text_id::notices + index), notice_time,
                                           /*can_open=*/false);
    show_step(index + 1);
}

} // namespace client
