#include "shell/program/property_sheet.h"

#include <QDialogButtonBox>
#include <QPushButton>
#include <QVBoxLayout>

namespace shell {

property_sheet::property_sheet(const QString& title) : tabs_(new QTabWidget) {
    setWindowTitle(title);
    auto* const buttons =
        new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel | QDialogButtonBox::Apply);
    apply_ = buttons->button(QDialogButtonBox::Apply);
    apply_->setEnabled(false);
    connect(apply_, &QPushButton::clicked, this, &property_sheet::apply);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    connect(buttons, &QDialogButtonBox::accepted, this, [this] {
        apply();
        accept();
    });

    auto* const layout = new QVBoxLayout(this);
    layout->addWidget(tabs_);
    layout->addWidget(buttons);
}

property_sheet::~property_sheet() {
    delete tabs_;
    for (const property_page& page : pages_) page.release();
}

void property_sheet::add(const property_page& page) {
    pages_.push_back(page);
    QWidget* const widget = page.make_widget([this] { apply_->setEnabled(true); });
    tabs_->addTab(widget, QString::fromStdU16String(page.title));
}

void property_sheet::apply() {
    if (!apply_->isEnabled()) return;
    apply_->setEnabled(false);
    for (const property_page& page : pages_) page.apply();
}

} // namespace shell
