// The commands that ask for news: a ping whether there is any, an update what it is. command_handler.h says
// how handlers call back.
#pragma once

#include "sync_engine/session/commands/change_commands.h"
#include "sync_engine/session/handlers/command_handler.h"

namespace halvesta {

// Returns true if the service names a server that the client shall log in to.
bool asks_for_new_login(const ping_answer& answer);

class ping_listener {
public:
    virtual void on_ping_ok(const ping_answer& response) = 0;
    virtual void on_ping_failed(command_failure failure, const ping_answer* response) = 0;

protected:
    ~ping_listener() = default;
};

class update_listener {
public:
    virtual void on_update_ok(const update_answer& response) = 0;
    virtual void on_update_failed(command_failure failure, const update_answer* response) = 0;

protected:
    ~update_listener() = default;
};

class cmd_halvesta_ping_handler final : public response_handler<cmd_halvesta_ping_resp> {
public:
    cmd_halvesta_ping_handler(const proxy_settings& proxy, ping_listener& listener);

    // Does nothing while busy.
    void send(const std::string& session_id, std::int32_t root_version);

private:
    void on_ok(const cmd_halvesta_ping_resp& response) override { listener_.on_ping_ok(response); }
    void on_failed(command_failure failure, const cmd_halvesta_ping_resp* response) override {
        listener_.on_ping_failed(failure, response);
    }

    ping_listener& listener_;
    cmd_halvesta_ping request_;
};

class cmd_halvesta_update_handler final : public response_handler<cmd_halvesta_update_resp> {
public:
    cmd_halvesta_update_handler(const proxy_settings& proxy, update_listener& listener);

    // While busy it only gives the update under way its full time again.
    void send(const std::string& session_id, std::int32_t root_version, std::uint8_t flag = 1);

private:
    void on_ok(const cmd_halvesta_update_resp& response) override { listener_.on_update_ok(response); }
    void on_failed(command_failure failure, const cmd_halvesta_update_resp* response) override {
        listener_.on_update_failed(failure, response);
    }

    update_listener& listener_;
    cmd_halvesta_update request_;
};

} // namespace halvesta
