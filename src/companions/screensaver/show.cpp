#include "companions/screensaver/show.h"

#include "companions/screensaver/close_report.h"
#include "companions/screensaver/gif_control.h"
#include "companions/screensaver/main_dlg.h"
#include "platform/files/file.h"
#include "platform/files/path.h"
#include "platform/process/module.h"

#include <QApplication>
#include <cstdlib>
#include <iostream>

namespace glimsave {
namespace {

// Qt aborts the process if it cannot open the display. That counts as a show that has ended at once.
void report_without_display(QtMsgType type, const QMessageLogContext&, const QString& text) {
    std::cerr << text.toStdString() << std::endl;
    if (type != QtFatalMsg) return;
    const show_end end;
    report_close(end.reason);
    std::_Exit(end.exit_code);
}

void write_file(const std::string& path, std::string_view content) {
    const platform::unique_handle file =
        platform::open_file(path, {.access = platform::access_write, .disposition = platform::create_always});
    platform::write_at(file.get(), 0, content.data(), content.size());
}

} // namespace

show_end run_show(int count, char** arguments, std::string_view movie) {
    const std::string program = platform::program_path();
    const std::string movie_file = program.substr(0, program.rfind('\\') + 1) + "lorendal.tmp";
    write_file(movie_file, movie); // the show stays black if this fails

    qInstallMessageHandler(report_without_display);
    const QApplication application(count, arguments);
    qInstallMessageHandler(nullptr);
    CMainDlg dialog(std::make_unique<gif_control>(),
                    QString::fromStdString(platform::native_path(movie_file).value_or("")));
    const int exit_code = dialog.exec();
    platform::delete_file(movie_file);
    return {exit_code, dialog.close_reason()};
}

} // namespace glimsave
