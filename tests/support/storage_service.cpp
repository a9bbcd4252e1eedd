#include "support/storage_service.h"

storage_service::storage_service(const std::string& options)
    : program_("/usr/bin/python3 -B " STORAGE_SERVICE " " + options + " " + folder_.native().string() +
               "/files 2>" + folder_.native().string() + "/stderr") {
    while (udp_port_ == 0) { // printed last
        const std::string line = program_.find_line("port_o=");
        if (line.empty()) throw std::runtime_error("the storage service did not start: " + protocol_errors());
        std::sscanf(line.c_str(), "port_o=%hu", &port_);
        std::sscanf(line.c_str(), "ping_udp_port_o=%hu", &udp_port_);
    }
}

std::string storage_service::protocol_errors() const {
    return content_on_disk(folder_.native() / "stderr");
}
