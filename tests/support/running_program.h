#pragma once

#include <csignal>
#include <cstdio>
#include <stdexcept>
#include <string>
#include <string_view>

// A program that runs as long as the object lives, and not longer than the tests.
class running_program {
public:
    // The command as one would type it into a shell.
    explicit running_program(const std::string& command)
        : output_(popen(("PATH=$PATH:/usr/sbin; echo $$; exec setpriv --pdeathsig KILL " + command).c_str(),
                        "r")) {
        if (!output_ || std::fscanf(output_, "%d\n", &process_) != 1) throw std::runtime_error("no shell");
    }
    running_program(const running_program&) = delete;
    running_program& operator=(const running_program&) = delete;
    ~running_program() {
        kill(process_, SIGTERM);
        pclose(output_);
    }

    // The next line of its output that has this text, or nothing when it has ended.
    std::string find_line(std::string_view text) {
        char line[1024];
        while (std::fgets(line, sizeof line, output_))
            if (std::string_view(line).find(text) != std::string_view::npos) return line;
        return {};
    }

    // Ends the program at once, without letting it clean up.
    void kill_now() const { kill(process_, SIGKILL); }

private:
    std::FILE* const output_;
    int process_ = 0;
};
