#include "peers/nginx_server.h"

nginx_server::nginx_server(const nginx_options& options)
    : program_("nginx -e stderr -p " + own_.native().string() + " -c " + write_configuration(options) +
               " 2>&1") {
    // It names its event method once it listens.
    if (program_.find_line("epoll").empty()) throw std::runtime_error("nginx did not start");
}

// Returns the file's name. Errors of requests go to a file, because nobody empties the pipe after the start.
std::string nginx_server::write_configuration(const nginx_options& options) const {
    std::string server = "listen 127.0.0.1:" + std::to_string(port());
    if (!options.certificate.empty())
        server += " ssl; ssl_protocols " + options.protocols + "; ssl_certificate " + options.certificate +
                  "; ssl_certificate_key " + options.certificate;
    server += "; root " + files_.native().string() + ";\n" + options.directives;
    own_.write("nginx.conf",
               "daemon off; master_process off; pid nginx.pid; error_log stderr notice; events {}\n"
               "http { access_log off; error_log error.log; client_body_temp_path .;\n"
               "proxy_temp_path .; fastcgi_temp_path .; uwsgi_temp_path .; scgi_temp_path .;\n"
               "server { " +
                   server + " } }");
    return "nginx.conf";
}
