/*
 * Runs the storage service as a child process and talks to it: the constructor learns its ports
 * from the output, and the other methods use them for client settings, uploads by a second script,
 * and switches sent over HTTP. The service's files and its error output lie in the scratch folder.
 */
#include "support/storage_service.h"

#include <cstdlib>
#include <stdexcept>

storage_service::storage_service(const std::string& options)
    : program_("/usr/bin/python3 -B " STORAGE_SERVICE " --any-user " + options + " " +
               folder_.native().string() + "/files 2>" + folder_.native().string() + "/stderr") {
    while (udp_port_ == 0) { // printed last
        // This text also occurs in "ping_udp_port_o=", so one search finds both lines. Each sscanf
        // matches from the start of the line and leaves its port alone on the other one.
        const std::string line = program_.find_line("port_o=");
        if (line.empty()) throw std::runtime_error("the storage service did not start: " + protocol_errors());
        std::sscanf(line.c_str(), "port_o=%hu", &port_);
        std::sscanf(line.c_str(), "ping_udp_port_o=%hu", &udp_port_);
    }
}

std::string storage_service::protocol_errors() const {
    return content_on_disk(folder_.native() / "stderr");
}

std::string storage_service::client_settings() const {
    std::string settings = "[halvesta_i]\n";
    for (const char* const server : {"conn_server", "reg_server", "web_server", "ping_server"})
        settings.append("halvesta_").append(server).append("_o=127.0.0.1\n");
    return settings + "port_o=" + std::to_string(port_) + "\nping_udp_port_o=" + std::to_string(udp_port_) +
           '\n';
}

std::string storage_service::store_files(const std::string& native_pattern) const {
    running_program client("/usr/bin/python3 -B " STORE_FILES " " + std::to_string(port_) + ' ' +
                           native_pattern);
    std::string url = client.find_line("http://");
    // A line without its newline means that the client's output ended early, or had no URL at all.
    if (!url.ends_with('\n')) throw std::runtime_error("the files could not be stored");
    url.pop_back();
    return url;
}

void storage_service::set_switches(const std::string& lines) const {
    const std::string url = "http://127.0.0.1:" + std::to_string(port_) + "/switches";
    // With -f, curl fails on an HTTP error status. The lines stand in single quotes for the shell,
    // so they must not contain one.
    if (std::system(("curl -sf --noproxy '*' --data-binary '" + lines + "' " + url).c_str()) != 0)
        throw std::runtime_error("the service refuses the switches " + lines);
}
