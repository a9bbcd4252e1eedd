#pragma once

#include "client/images/background_util.h"
#include "client/program.h"

#include <QDialog>
#include <QPushButton>
#include <QStackedWidget>

namespace client {

// Introduces Norvek to a new user, in a few steps with a picture each.
class CGuideWizard : public QDialog, private CBackgroundUtil {
    Q_OBJECT

public:
    explicit CGuideWizard(program& owner);

    // Handles Esc and the close box: asks whether to close the guide.
    void reject() override;

private:
    void paintEvent(QPaintEvent* event) override;
    void show_step(int index);
    void on_next();

    program& program_;
    QStackedWidget* const steps_;
    QWidget* const button_bar_;
    QPushButton *const back_, *const next_, *const finish_;
};

} // namespace client
