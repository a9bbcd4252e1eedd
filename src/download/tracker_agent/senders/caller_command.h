// Callers' commands, in the framing of the sender that they are given to.
#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/servers/back_agent.h"
#include "interfaces/servers/command.h"
#include "plugin_support/wire/cmd.h"

#include <memory>

namespace corvale {

using plugin_support::cmd;

using sender_kind = IBackAgent::sender_kind;

// A command as its caller has given it. What travels is `packet`, which wraps it.
class caller_command {
public:
    virtual ~caller_command() = default;

    // Wraps a command for a sender of this kind. If the object lacks the interface that such a sender takes,
    // returns null and sets `result` to the error.
    static std::unique_ptr<caller_command> wrap(sender_kind kind, IUnknown* command, HRESULT& result);

    virtual const cmd& packet() const = 0;
    ICommand* get() const { return command_.get(); }

protected:
    explicit caller_command(com_ptr<ICommand> command) : command_(std::move(command)) {}

    // These call the command. If it cannot encode or decode, they throw an exception with the text `failure`.
    std::size_t length() const;
    // The command gets a buffer of twice its length and `spare` bytes.
    std::string encode(std::size_t spare, const std::string& failure) const;
    void decode(std::string_view bytes, const std::string& failure);
    // Returns null if the command has no response.
    com_ptr<ICommand> make_response() const;

private:
    const com_ptr<ICommand> command_;
};

} // namespace corvale
