#include "companions/screensaver/close_report.h"
#include "companions/screensaver/main/movie.h"
#include "companions/screensaver/show.h"

#include <algorithm>

// Programs that start a screensaver ask for a preview with /p, for its settings with /c and for the show with
// /s. This one has neither preview nor settings.
int main(int count, char** arguments) {
    const auto asks_for = [&](std::string_view option) {
        return std::any_of(arguments + 1, arguments + count,
                           [&](std::string_view argument) { return argument.find(option) != argument.npos; });
    };
    if (asks_for("/p") || asks_for("/c")) return 0;
    glimsave::show_end end;
    if (asks_for("/s")) end = glimsave::run_show(count, arguments, glimsave::carried_movie());
    glimsave::report_close(end.reason);
    return end.exit_code;
}
