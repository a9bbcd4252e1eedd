#include "peers/nginx_server.h"

nginx_server::nginx_server(const nginx_options& options)
    : place_(options.address.c_str()), root_url_((options.certificate.empty() ? "http://" : "https://") +
                                                 options.address + ':' + std::to_string(port()) + '/') {
    write_configuration(options);
    start();
}

// nginx misses a SIGTERM that comes just before it begins to wait, and then runs on.
nginx_server::~nginx_server() {
    if (program_) program_->kill_now();
}

void nginx_server::start() {
    program_.emplace("nginx -e stderr -p " + own_.native().string() + " -c nginx.conf 2>&1");
    // It names its event method once it listens.
    if (program_->find_line("epoll").empty()) throw std::runtime_error("nginx did not start");
}

void nginx_server::kill() {
    program_->kill_now();
    program_.reset();
}

// Errors of requests go to a file, because nobody empties the pipe after the start.
void nginx_server::write_configuration(const nginx_options& options) const {
    std::string server = "listen " + options.address + ':' + std::to_string(port());
    if (!options.certificate.empty())
        server += " ssl; ssl_protocols " + options.protocols + "; ssl_certificate " + options.certificate +
                  "; ssl_certificate_key " + options.certificate;
    server += "; root " + files_.native().string() + ";\n" + options.directives;
    own_.write("nginx.conf",
               "daemon off; master_process off; pid nginx.pid; error_log stderr notice; events {}\n"
               "http { log_format brief '$status $uri $http_range $body_bytes_sent';\n"
               "access_log access.log brief; error_log error.log; client_body_temp_path .;\n"
               "proxy_temp_path .; fastcgi_temp_path .; uwsgi_temp_path .; scgi_temp_path .;\n" +
                   options.http_directives + "\nserver { " + server + " } }");
}
