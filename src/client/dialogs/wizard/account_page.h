#pragma once

#include "client/dialogs/common/status_line.h"
#include "client/dialogs/wizard/wizard_page.h"
#include "client/program.h"

#include <QFormLayout>
#include <QLineEdit>

namespace client {

// What the pages for registering and for logging in share: the fields with their checks, the status line, and
// the wait for the engine's answer.
class account_page : public wizard_page {
    Q_OBJECT

public:
    void OnShow() override;

protected:
    account_page(program& owner, std::string_view picture, QWidget* parent);

    // Add a labelled field to the form. A password can be neither read there nor copied.
    QLineEdit* add_field(int row, std::uint32_t label, int id);
    QLineEdit* add_password_field(int row, std::uint32_t label, int id);

    // Each returns the text of what is wrong with a field, or 0.
    std::uint32_t account_error() const;
    std::uint32_t computer_name_error() const;

    struct checked_field {
        QLineEdit* field;
        std::uint32_t error;
    };
    // Shows the first error and moves the focus to its field. Returns false if there is none.
    bool show_first_error(std::initializer_list<checked_field> fields);
    // Shows an error, or takes away an earlier one if this is 0.
    void show_error_or_none(std::uint32_t error);

    // Sends account and password, and keeps the user from changing them until the answer has come.
    using engine_request = HRESULT (IHalvesta2::*)(const char16_t* name, const char16_t* password);
    void send(engine_request request, std::uint32_t progress_text);
    bool is_waiting() const { return !inputs_->isEnabled(); }
    void stop_waiting(QLineEdit* next_focus);

    // Called when the user moves on from a field.
    virtual void on_field_left(QLineEdit* field) = 0;

    program& program_;
    QWidget* const inputs_ = new QWidget;
    QFormLayout* const form_ = new QFormLayout(inputs_);
    QLineEdit* const account_;
    QLineEdit* const password_;
    QLineEdit* const computer_name_;
    status_line* const status_;

private:
    bool eventFilter(QObject* object, QEvent* event) override;
};

} // namespace client
