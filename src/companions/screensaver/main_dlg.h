#pragma once

#include "companions/screensaver/movie_control.h"

#include <QDialog>
#include <string>

namespace glimsave {

// The full-screen window of the show. exec() returns the program's exit code.
class CMainDlg final : public QDialog {
public:
    enum exit_code { closed_by_movie = 0, closed_by_ok = 1, closed_by_cancel = 2 };

    CMainDlg(std::unique_ptr<movie_control> control, const QString& movie);

    // Returns how the show was closed, for the statistics.
    const std::string& close_reason() const { return close_reason_; }

    void accept() override { done(closed_by_ok); }
    void reject() override { done(closed_by_cancel); }
    void done(int code) override; // only the first call counts

private:
    void handle_call(std::string_view request);

    bool event(QEvent* event) override;
    void resizeEvent(QResizeEvent*) override;
    void paintEvent(QPaintEvent*) override;

    movie_control* const control_; // a child
    std::string close_reason_ = "keyboardquit";
    bool closed_ = false;
};

} // namespace glimsave
