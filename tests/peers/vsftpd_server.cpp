/*
 * Configures and starts a vsftpd process, and returns from the constructor once it accepts
 * connections. The options become lines of its configuration, with the test's own lines at the
 * end. Passwords, configuration, log and output lie in a folder apart from the served one, so
 * clients do not find them among the files.
 */
#include "peers/vsftpd_server.h"

#include "support/patience.h"

#include <thread>

using namespace std::chrono_literals;

vsftpd_server::vsftpd_server(const vsftpd_options& options)
    : place_(options.address.c_str()), scheme_(options.certificate.empty() ? "ftp://" : "ftps://"),
      address_(options.address) {
    const std::string own = own_.native();
    std::string settings = "listen=YES\nlisten_address=" + address_ +
                           "\nlisten_port=" + std::to_string(port()) +
                           "\nrun_as_launching_user=YES\nseccomp_sandbox=NO\n" +
                           "ftp_username=nobody\nsecure_chroot_dir=" + own +
                           "\nanon_root=" + files_.native().string() + "\nxferlog_enable=YES\n" +
                           "log_ftp_protocol=YES\ndelay_failed_login=0\nvsftpd_log_file=" + own + "/log\n";
    // An anonymous login then succeeds only with a password listed in this file, one to a line.
    if (!options.password.empty()) {
        own_.write("passwords", options.password + '\n');
        settings += "secure_email_list_enable=YES\nemail_password_file=" + own + "/passwords\n";
    }
    if (!options.certificate.empty())
        settings += "ssl_enable=YES\ndebug_ssl=YES\nallow_anon_ssl=YES\nforce_anon_logins_ssl=YES\nforce_"
                    "anon_data_ssl=YES\n"
                    "rsa_cert_file=" +
                    options.certificate + '\n';
    own_.write("configuration", settings + options.settings);
    // The highest TLS version is set through OpenSSL's own configuration, whose system defaults
    // apply to the contexts that vsftpd creates. The environment variable below points the process
    // to this file.
    own_.write("openssl", "openssl_conf = all\n[all]\nssl_conf = ssl\n[ssl]\nsystem_default = limits\n"
                          "[limits]\nMaxProtocol = " +
                              options.max_tls + '\n');
    program_.emplace("env OPENSSL_CONF=" + own + "/openssl vsftpd " + own + "/configuration >" + own +
                     "/output 2>&1");
    // It says nothing when it listens.
    for (const auto end = std::chrono::steady_clock::now() + patience;
         framework::connect_to_loopback(port(), address_.c_str()).get() == -1;) {
        // The time is checked after a failed attempt, so at least one is made. The exception
        // carries the program's output, which tells why it did not start.
        if (std::chrono::steady_clock::now() > end)
            throw std::runtime_error("no vsftpd: " + content_on_disk(own + "/output"));
        std::this_thread::sleep_for(10ms);
    }
}

// `login` brings its own "@", so an empty one leaves the address directly behind the scheme.
std::string vsftpd_server::url(std::string_view name, std::string_view login) const {
    return scheme_ + std::string(login) + address_ + ':' + std::to_string(port()) + '/' + std::string(name);
}
