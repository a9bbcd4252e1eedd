#pragma once

#include "sync_engine/session/commands/upload_check.h"
#include "sync_engine/session/handlers/command_handler.h"

namespace halvesta {

class upload_check_listener {
public:
    // A new connection is needed, and waits for permit_connection.
    virtual void request_proof() = 0;
    virtual void on_check_ok(const upload_in_sec_answer& response) = 0;
    virtual void on_check_failed(command_failure failure) = 0;

protected:
    ~upload_check_listener() = default;
};

// Asks the server that will receive the files which of their chunks it lacks. The connection stays open for a
// few seconds, for the next check. command_handler.h says how handlers call back.
class cmd_halvesta_upload_in_sec_handler final : public response_handler<cmd_halvesta_upload_in_sec_resp> {
public:
    cmd_halvesta_upload_in_sec_handler(server_address server, const proxy_settings& proxy,
                                       upload_check_listener& listener);

    // Sends a check; the handler must be idle.
    void send(std::vector<upload_in_sec_item> files);

private:
    static constexpr std::uint32_t timer_idle = first_free_timer;

    bool may_connect() override {
        listener_.request_proof();
        return false;
    }
    void on_ok(const cmd_halvesta_upload_in_sec_resp& response) override;
    void on_failed(command_failure failure, const cmd_halvesta_upload_in_sec_resp* response) override;
    void on_timeout(std::uint32_t timer_id) override;

    upload_check_listener& listener_;
};

} // namespace halvesta
