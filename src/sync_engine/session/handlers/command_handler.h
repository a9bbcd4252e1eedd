// What the handlers of the sync protocol's commands share.
//
// A handler reports each command that it sends exactly once to its listener, unless it is reset or destroyed
// first, and has counted and logged the outcome by then. It is then no longer busy: the callback may send the
// next command, reset the handler or destroy it. A failure may be reported before `send` returns. A response
// lives until the callback returns. Nothing is retried. Frame thread only.
#pragma once

#include "plugin_support/base/failure_log.h"
#include "plugin_support/transport/cmd_tcp_handler.h"
#include "sync_engine/session/commands/ssr_command.h"
#include "sync_engine/session/config/endpoints.h"
#include "sync_engine/session/config/proxy_settings.h"

namespace halvesta {

using plugin_support::request_failure;

// Only server_error comes with a response, whose result says why.
enum class command_failure { failed, unreachable, timed_out, server_error };

// What differs between the commands.
struct command_terms {
    const char* name;
    std::uint32_t timeout;            // in milliseconds
    std::uint32_t counter_prefix = 0; // of its keys in event_counters; 0 if it is not counted
    bool keeps_connection = false;    // after a response
};

// Sends commands of one kind, usually to the command server that the settings named at its construction.
class command_handler : public plugin_support::cmd_tcp_handler {
protected:
    enum timer : std::uint32_t { timer_answer, first_free_timer };

    command_handler(const command_terms& terms, const proxy_settings& proxy,
                    server_address server = command_server_address());

    // Sends the command and starts the time for its answer. While busy it only restarts that time.
    void send_with_timeout(const cmd& command);

    // Counts and logs the result of a response. Returns true if it is a success.
    bool note_result(std::uint16_t result);
    // Counts and logs a command that has ended without a response. Returns how it has failed.
    command_failure note_failure(const request_failure& failure);
    // Counts a failure under the prefix. The default knows only two: timed out, and any other.
    virtual void count_failure(const request_failure& failure);
    void count_event(std::uint32_t last_digits) const;

private:
    plugin_support::server_route choose_route() const final;

    const command_terms terms_;
    const proxy_settings& proxy_;
    const plugin_support::server_address server_;
    const bool uses_tls_;
    plugin_support::failure_log log_;
};

// A command_handler that turns each outcome into one call of on_ok or on_failed.
template <class Response>
class response_handler : public command_handler {
protected:
    using command_handler::command_handler;

    virtual void on_ok(const Response& response) = 0;
    virtual void on_failed(command_failure failure, const Response* response) = 0;

    void on_failure(const request_failure& failure) override { on_failed(note_failure(failure), nullptr); }

private:
    void on_response(const cmd& decoded) final {
        const auto& response = static_cast<const Response&>(decoded);
        note_result(response.result) ? on_ok(response) : on_failed(command_failure::server_error, &response);
    }
};

} // namespace halvesta
