#pragma once

#include "download/pipes/ftp/ftp_dialogue.h"
#include "download/pipes/request_pipe.h"

namespace ferrant {

// Fetches its assignment over FTP, or over FTP with TLS. Its requests go over the control connection; each
// file body comes on a data connection of its own, which can be closed at any time without harm to the other.
class ftp_pipe final : public request_pipe {
public:
    explicit ftp_pipe(com_ptr<server_resource> resource) : request_pipe(std::move(resource)) {}

private:
    void connect() override;
    void log_in() override;
    void ask(range wanted) override;
    void read_head() override;
    std::string_view take_piece() override;
    bool is_answer_complete() const override;
    bool receive_body() override;
    bool release_answer(bool is_read) override;

    void take_turn();
    void read_reply();
    void connect_data();

    std::optional<ftp_dialogue> dialogue_; // on the present connection
    ftp_reply_reader replies_;             // to its last command
    std::optional<server_connection> data_;
    bool has_data_ = false; // from the present data connection
};

} // namespace ferrant
