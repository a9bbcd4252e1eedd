#pragma once

#include "download/pipes/file_description.h"
#include "download/pipes/ftp/ftp_reply_reader.h"
#include "download/pipes/ftp/ftp_target.h"
#include "download/pipes/pipe_failure.h"

namespace ferrant {

// What is said on one control connection: it logs in, and then fetches ranges of one file. It does no I/O;
// its owner does what `next` says, and tells it that by calling `done` or `on_reply`.
class ftp_dialogue {
public:
    enum class turn {
        send_command, // command()
        read_reply,
        start_tls,
        connect_data, // to data_port(); the connection will carry the file
        idle,         // logged in, and nothing is under way
        transfer,     // the file comes; the reply that ends it may be read when its connection has ended
        give_up,      // because of failure()
    };

    explicit ftp_dialogue(ftp_target target) : target_(std::move(target)) {}

    turn next() const { return next_; }
    // Notes that the command was sent, that TLS stands, or that the data connection is being made.
    void done();
    void on_reply(const ftp_reply& reply);

    const std::string& command() const { return command_; }
    std::uint16_t data_port() const { return data_port_; }
    const pipe_failure& failure() const { return failure_; }

    // Asks for the file from a position on, when idle or in a transfer whose data is no longer wanted.
    void ask(std::uint64_t position);
    // Returns what the server has said of the file, once it has.
    const std::optional<file_answer>& answer() const { return answer_; }

private:
    // What the next reply is about.
    enum class topic {
        greeting,
        auth,
        user,
        pass,
        pbsz,
        prot,
        type,
        size,
        epsv,
        pasv,
        rest,
        retr,
        end,       // of a transfer
        abandoned, // likewise, of one whose end does not matter
    };

    bool is_expected(const ftp_reply& reply) const;
    void say(topic what, std::string command, turn before = turn::send_command);
    void log_in(turn before = turn::send_command);
    void enter_passive_mode();
    void on_size(const ftp_reply& reply);
    void on_port(const ftp_reply& reply, std::optional<std::uint16_t> port);
    void fail(const ftp_reply& reply);

    const ftp_target target_;
    turn next_ = turn::read_reply;
    topic topic_ = topic::greeting;
    std::string command_;
    pipe_failure failure_;

    std::uint64_t position_ = 0;
    file_description file_;
    std::optional<file_answer> answer_;
    std::uint16_t data_port_ = 0;
    bool has_epsv_ = true; // until it is refused
};

} // namespace ferrant
