/*
 * Runs openssl s_server with a named pipe as its standard input and reads the port that it got
 * from its output.
 */
#include "peers/openssl_server.h"

#include <sys/stat.h>

namespace {

// Opens it for reading too, which does not wait for the other end.
std::fstream make_pipe(const std::filesystem::path& path) {
    if (mkfifo(path.c_str(), S_IRUSR | S_IWUSR) != 0) throw std::runtime_error("cannot make a named pipe");
    return std::fstream(path, std::ios::in | std::ios::out);
}

} // namespace

// The pipe must be open before the program starts, because the shell would wait for a writer when
// it opens its input.
openssl_server::openssl_server(const std::string& certificate, const std::string& options)
    : keyboard_(make_pipe(folder_.native() / "keyboard")),
      program_("stdbuf -oL openssl s_server -accept 127.0.0.1:0 -cert " + certificate + " " + options + " <" +
               (folder_.native() / "keyboard").string() + " 2>&1") {
    if (std::sscanf(program_.find_line("ACCEPT").c_str(), "ACCEPT 127.0.0.1:%hu", &port_) != 1)
        throw std::runtime_error("openssl s_server did not start");
}
