#include "support/storage_service.h"

#include <csignal>
#include <sstream>
#include <stdexcept>

storage_service::storage_service(const std::string& options) {
    const std::string folder = folder_.native();
    // The shell tells its process id, then the service takes its place.
    output_ = popen(("echo $$; exec /usr/bin/python3 -B " STORAGE_SERVICE " " + options + " " + folder +
                     "/files 2>" + folder + "/complaints")
                        .c_str(),
                    "r");
    if (!output_ || std::fscanf(output_, "%d", &process_) != 1) throw std::runtime_error("no shell");
    char line[256];
    while (udp_port_ == 0) { // told last
        if (!std::fgets(line, sizeof line, output_))
            throw std::runtime_error("the storage service did not start: " + complaints());
        std::sscanf(line, "port_o=%hu", &port_);
        std::sscanf(line, "ping_udp_port_o=%hu", &udp_port_);
    }
}

storage_service::~storage_service() {
    kill(process_, SIGTERM);
    pclose(output_);
}

std::string storage_service::complaints() const {
    std::ostringstream text;
    text << std::ifstream(folder_.native() / "complaints").rdbuf();
    return text.str();
}
