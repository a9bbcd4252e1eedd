#pragma once

#include "sync_engine/session/web/get_download_error.h"
#include "sync_engine/transfer/download/download_task.h"

#include <functional>
#include <memory>

namespace halvesta {

// Why a file server does not give a content.
enum class download_refusal { missing, unreachable, other };

// Counts what becomes of each content, for the statistics, and has the file server asked why downloads stall.
// Frame thread only.
class download_reports final : private download_error_listener {
public:
    explicit download_reports(const http_context& http) : http_(http) {}

    void count_verified(const std::string& gcid);
    void count_mismatch(const std::string& gcid);
    void count_failure(const std::string& gcid, std::int32_t error); // of the download service
    // Asks the file server why a download fails, and counts the answer.
    void ask_reason(const download_task& task, std::function<void(download_refusal)> on_answer);

private:
    struct question {
        std::unique_ptr<get_download_error> request;
        std::function<void(download_refusal)> on_answer;
    };

    void on_download_error(get_download_error& request, download_error_status status) override;

    const http_context& http_;
    std::vector<question> questions_; // under way
};

} // namespace halvesta
