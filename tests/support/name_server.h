#pragma once

#include "support/running_program.h"

#include <string>

// dnsmasq, on port 53. The options name its address and its answers.
class name_server {
public:
    explicit name_server(const std::string& options)
        : program_("dnsmasq --keep-in-foreground --conf-file --no-resolv --no-hosts --bind-interfaces "
                   "--user=root --pid-file --log-facility=- " +
                   options + " 2>&1") {
        if (program_.find_line("started").empty()) throw std::runtime_error("dnsmasq does not start");
    }

    // Ends it. Returns what it has printed; with the option --log-queries these are all queries too.
    std::string stop() {
        program_.kill_now();
        std::string log;
        for (std::string line; !(line = program_.find_line("")).empty();) log += line;
        return log;
    }

private:
    running_program program_;
};
