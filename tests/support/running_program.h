#pragma once

#include <csignal>
#include <cstdio>
#include <stdexcept>
#include <string>
#include <string_view>

// A child process that is terminated with this object, or at the latest when the tests exit.
class running_program {
public:
    // Starts a shell command line.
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

    // Returns the next line of its output that contains the text, or an empty string if the output ends
    // first.
    std::string find_line(std::string_view text) {
        std::string line;
        do {
            line.clear();
            for (int next = 0; next != '\n' && (next = std::getc(output_)) != EOF;)
                line += static_cast<char>(next);
        } while (!line.empty() && line.find(text) == std::string::npos);
        return line;
    }

    // Kills the program at once, without letting it clean up.
    void kill_now() const { kill(process_, SIGKILL); }

private:
    std::FILE* const output_;
    int process_ = 0;
};
