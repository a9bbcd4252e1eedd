#pragma once

#include "plugin_support/wire/cmd.h"

namespace corvale {

// Sends one command at a time to one server. Frame thread only.
class command_transport {
public:
    // Receives each command's outcome, once, unless it is aborted. That may happen before `send` returns. The
    // transport is idle by then, and may be destroyed.
    class client {
    public:
        // `response` is what the command's create_response made; null if there is none. It lives until the
        // call returns.
        virtual void on_response(const plugin_support::cmd* response) = 0;
        virtual void on_error(const std::string& reason) = 0;

    protected:
        ~client() = default;
    };

    command_transport() = default;
    command_transport(const command_transport&) = delete;
    command_transport& operator=(const command_transport&) = delete;
    virtual ~command_transport() = default;

    // Starts to send a command, without keeping a reference to it. Nothing may be under way.
    virtual void send(const plugin_support::cmd& command) = 0;
    // Drops the command that is under way, if there is one, and the connection.
    virtual void abort() = 0;
    // Closes an idle connection.
    virtual void disconnect() = 0;
};

} // namespace corvale
