/*
 * Plays an FTP server with one file, whose every answer passes through a function that can change
 * it before it is sent. Each control connection has a session, which reads a line, makes the
 * exchange for it, logs the command, lets the exchange be changed and replies. A passive command
 * opens the listener on which the following RETR sends the data.
 */
#include "peers/scripted_ftp_server.h"

#include <optional>

class scripted_ftp_server::session {
public:
    session(scripted_ftp_server& server, int socket, std::size_t number)
        : server_(server), socket_(socket), number_(number) {}

    void run() {
        // The first line is made up: its empty command yields the greeting before anything is
        // read. An empty string means that the client has gone.
        for (std::string line = "\r\n"; !line.empty(); line = control_.read_to("\r\n")) {
            ftp_exchange exchange = answer(line.substr(0, line.size() - 2));
            if (!reply(exchange)) return;
            // The 234 has gone out in plain text by now; TLS begins after it.
            if (exchange.is("AUTH") && exchange.reply.starts_with("234"))
                control_ = server_stream(socket_, server_.tls_.get());
            // A script that turns the 150 into an error thereby skips the transfer.
            if (!exchange.is("RETR") || !exchange.reply.starts_with('1')) continue;
            send_data(exchange);
            ftp_exchange end = make("end", "226 Done");
            if (!reply(end)) return;
        }
    }

private:
    ftp_exchange make(std::string command, std::string text) const {
        return {.command = std::move(command), .connection = number_, .reply = std::move(text)};
    }

    ftp_exchange answer(const std::string& command) {
        const std::string verb = command.substr(0, command.find(' '));
        const auto made = [&](const std::string& text) { return make(command, text); };
        if (verb.empty()) return made("220 Ready");
        if (verb == "AUTH") return made(server_.tls_ ? "234 Go on" : "502 Not here");
        if (verb == "PROT") is_protected_ = true;
        if (verb == "USER") return made("331 And the password?");
        if (verb == "PASS") return made("230 Welcome");
        if (verb == "SIZE") return made("213 " + std::to_string(server_.file_.size()));
        if (verb == "EPSV") return made("229 Extended (|||" + std::to_string(listen()) + "|)");
        if (verb == "PASV") {
            const int port = listen();
            // The port goes out as two bytes: 40001 becomes 156,65, because 156 * 256 + 65 =
            // 40001.
            return made("227 Passive (10,1,2,3," + std::to_string(port / 256) + ',' +
                        std::to_string(port % 256) + ')');
        }
        if (verb == "REST") {
            restart_ = std::stoul(command.substr(5));
            return made("350 From there");
        }
        if (verb != "RETR") return made("200 Well");
        ftp_exchange transfer = made("150 Here it comes");
        // An offset counts for one transfer only and is back at 0 afterwards.
        transfer.data = server_.file_.substr(std::exchange(restart_, 0));
        return transfer;
    }

    // Returns false if the connection ends.
    bool reply(ftp_exchange& exchange) {
        {
            // The lock keeps sessions on other threads away from the log and the function. It is
            // released before the write, so a slow client holds up nobody else.
            const std::scoped_lock guard(server_.lock_);
            if (!exchange.command.empty() && !exchange.is("end"))
                server_.commands_.push_back(std::to_string(number_) + ' ' + exchange.command);
            server_.change_(exchange);
        }
        if (!exchange.reply.empty()) control_.write(exchange.reply + "\r\n");
        return !exchange.closes;
    }

    std::uint16_t listen() { return passive_.emplace().port(); }

    // No client can hold the server up: there is room for all the data of one that does not read.
    void send_data(const ftp_exchange& transfer) {
        const timeval patience{.tv_sec = 10, .tv_usec = 0};
        ::setsockopt(passive_->get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
        const framework::plain_socket accepted = passive_->accept();
        const int size = 1 << 20;
        ::setsockopt(accepted.get(), SOL_SOCKET, SO_SNDBUF, &size, sizeof size);
        server_stream stream(accepted.get(), is_protected_ ? server_.tls_.get() : nullptr);
        stream.write(transfer.data);
        // Under TLS, data without the closing alert looks cut off to the client.
        if (!transfer.cuts) stream.send_closing_alert();
    }

    scripted_ftp_server& server_;
    const int socket_;
    const std::size_t number_;
    server_stream control_{socket_};
    bool is_protected_ = false;
    std::size_t restart_ = 0;
    std::optional<framework::plain_listener> passive_;
};

std::vector<std::string> scripted_ftp_server::commands() const {
    const std::scoped_lock guard(lock_);
    return commands_;
}

connection_threads::ending scripted_ftp_server::serve(int socket, std::size_t number) {
    session(*this, socket, number).run();
    return connection_threads::ending::close;
}
