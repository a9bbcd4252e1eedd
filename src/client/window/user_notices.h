#pragma once

#include "client/program.h"

namespace client {

// Words the notices that the main window shows, and does what a click on one stands for.
class user_notices {
public:
    explicit user_notices(program& owner) : program_(owner) {}

    void OnFileNotice(const notice_record& notice);
    void on_notify_text(); // shows NotifyText: what cannot be synced
    void show_already_running();
    void show_message(const QString& text); // from another program

    void OnNotifyClicked(bool stays) const; // on the notice that stays, or on the other one

private:
    // `notice` says what a click does.
    void show(const QString& title, const QString& body, notice_record notice);

    program& program_;
    notice_record passing_; // the last one that does not stay
};

} // namespace client
