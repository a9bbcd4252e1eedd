#pragma once

#include "download/pipes/http/http_answer.h"
#include "download/pipes/request_pipe.h"

namespace ferrant {

// Fetches its assignment over HTTP or HTTPS.
class http_pipe final : public request_pipe {
public:
    explicit http_pipe(com_ptr<server_resource> resource) : request_pipe(std::move(resource)) {}

private:
    void connect() override;
    void ask(range wanted) override;
    void read_head() override;
    std::string_view take_piece() override;
    bool is_answer_complete() const override { return answer_->is_complete(); }
    bool receive_body() override;
    bool release_answer(bool is_read) override;

    std::optional<std::string> make_request(const server_route& route, range wanted);
    void ask_for_whole_file();
    void receive(const char* damage);

    std::optional<http_answer_reader> answer_;
    std::uint64_t requested_position_ = 0;
    bool has_requested_range_ = false;
};

} // namespace ferrant
