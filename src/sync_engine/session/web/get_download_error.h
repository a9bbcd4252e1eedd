#pragma once

#include "sync_engine/session/web/http_data_handler.h"

namespace halvesta {

// A download, as the file server and as the download manager know it.
struct download_query {
    std::string path; // with the query of its URL
    std::string key;
};

// These numbers become part of a download's error code.
enum class download_error_status : std::int32_t {
    answered = 10000,
    failed = 10001,
    bad_answer = 10002,
    timed_out = 10003,
};

class get_download_error;

class download_error_listener {
public:
    // It may destroy the request, and may be called before `request` returns.
    virtual void on_download_error(get_download_error& request, download_error_status status) = 0;

protected:
    ~download_error_listener() = default;
};

// Asks the file server why a download fails, and reports once.
class get_download_error final : public http_data_handler {
public:
    get_download_error(server_address server, const http_context& context, download_error_listener& listener)
        : http_data_handler(std::move(server), context), listener_(listener) {}

    // Starts the request; the handler must be idle.
    void request(download_query query);

    const download_query& get_query() const { return query_; }
    // Returns the server's answer, or 0 if the status is not `answered`.
    std::uint32_t result() const { return result_; }
    // Returns true if there was no connection to the server.
    bool is_unreachable() const { return is_unreachable_; }

private:
    void on_reply(std::string body) override;
    void on_failure(const request_failure& failure) override;

    download_error_listener& listener_;
    download_query query_;
    std::uint32_t result_ = 0;
    bool is_unreachable_ = false;
};

} // namespace halvesta
