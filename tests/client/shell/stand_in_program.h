#pragma once

#include "support/environment.h"
#include "support/scratch_folder.h"

#include <fcntl.h>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

// A script that is found in place of a program of the desktop, and reports how it is called.
class stand_in_program {
public:
    // The script can call `report`, which writes its arguments as a line, each in brackets.
    explicit stand_in_program(const std::string& name, const std::string& script = "report \"$@\"") {
        folder_.write(name, "#!/bin/sh\nreport() { printf '[%s]' \"$@\" >>'" + reports_ + "'; echo >>'" +
                                reports_ + "'; }\n" + script + "\n");
        permissions(folder_.native() / name, std::filesystem::perms::owner_all);
    }

    stand_in_program(const stand_in_program&) = delete;
    stand_in_program& operator=(const stand_in_program&) = delete;
    ~stand_in_program() { close(reader_); }

    bool has_report() const {
        pollfd reader{reader_, POLLIN, 0};
        return poll(&reader, 1, 0) > 0;
    }

    // Waits for the next report.
    std::string next_report() const {
        std::string line;
        for (char c = 0; read(reader_, &c, 1) == 1 && c != '\n';) line += c;
        return line;
    }

private:
    const scratch_folder folder_;
    const std::string reports_ = folder_.native() / "reports";
    const int pipe_ = mkfifo(reports_.c_str(), 0600);
    const int reader_ = open(reports_.c_str(), O_RDWR | O_CLOEXEC); // as a writer too, so that it never ends
    const environment path_{{"PATH"}, {{"PATH", folder_.native().string() + ":" + std::getenv("PATH")}}};
};
