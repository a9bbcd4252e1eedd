#include "peers/proxy_servers.h"

#include "support/patience.h"

#include <thread>

using namespace std::chrono_literals;

// The configuration comes as a descriptor because an unprivileged proxy cannot enter root's folders. A proxy
// that changed its user by itself would lose the signal that ends it with the tests.
void proxy_server::start(const std::string& command, const std::string& configuration) {
    const std::filesystem::path file = folder_.native() / "configuration";
    folder_.write(file.filename(), configuration);
    permissions(file, std::filesystem::perms::others_read, std::filesystem::perm_options::add);
    const std::string unprivileged =
        geteuid() == 0 ? "--reuid=nobody --regid=nogroup --clear-groups env TMPDIR=/tmp " : "";
    program_.emplace(unprivileged + command + " <" + file.string() + " >" +
                     (folder_.native() / "log").string() + " 2>&1");
    for (const auto end = std::chrono::steady_clock::now() + patience;
         framework::connect_to_loopback(port()).get() == -1;) {
        if (std::chrono::steady_clock::now() > end) throw std::runtime_error("no proxy: " + log());
        std::this_thread::sleep_for(10ms);
    }
}

bool dante_server::is_installed() {
    return std::filesystem::exists("/usr/sbin/danted");
}

dante_server::dante_server() {
    start("danted -f /dev/stdin -p /dev/null", "internal: 127.0.0.1 port = " + std::to_string(port()) + R"(
external: 127.0.0.1
logoutput: stderr
clientmethod: none
socksmethod: none
client pass { from: 127.0.0.0/8 to: 0.0.0.0/0 }
socks pass { from: 127.0.0.0/8 to: 127.0.0.0/8 }
socks pass { from: 127.0.0.0/8 to: 0.0.0.0/0 command: udpassociate }
)");
}

// It looks names up as addresses of the family that it connects from.
microsocks_server::microsocks_server() {
    start("microsocks -i 127.0.0.1 -b 127.0.0.1 -p " + std::to_string(port()) + " -u " + user + " -P " +
          password);
}

// The service name keeps the shared memory of two squids apart; sed serves as the login helper.
squid_server::squid_server(forwards mode) {
    const std::string allowed = mode == forwards::to_loopback ? "http_access allow loopback" : "";
    const std::string port_text = std::to_string(port());
    start("squid -N -d 2 -n norvek" + port_text + " -f /dev/stdin",
          "http_port 127.0.0.1:" + port_text + "\nauth_param basic program /bin/sed -u s/^" + user + '.' +
              password + R"($/OK/;t;s/.*/ERR/
acl logged_in proxy_auth REQUIRED
acl loopback dst -n 127.0.0.0/8
http_access deny !logged_in
)" + allowed + R"(
http_access deny all
cache deny all
visible_hostname localhost
dns_nameservers 127.0.0.1
pinger_enable off
pid_filename none
access_log none
debug_options 11,2
cache_log /dev/null
netdb_filename none
max_filedescriptors 1024
shutdown_lifetime 0 seconds
)");
}

// The certificate comes as a descriptor, like the configuration.
stunnel_server::stunnel_server(const std::string& certificate, std::uint16_t target_port) {
    permissions(certificate, std::filesystem::perms::others_read, std::filesystem::perm_options::add);
    start("stunnel4 -fd 0 3<" + certificate,
          "foreground = yes\nsyslog = no\npid =\n[tunnel]\ncert = /dev/fd/3\naccept = 127.0.0.1:" +
              std::to_string(port()) + "\nconnect = 127.0.0.1:" + std::to_string(target_port) + '\n');
}
