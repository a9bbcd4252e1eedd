// Callers' commands, in the framing of the sender that they are given to.
#pragma once

#include "interfaces/com/com_ptr.h"
#include "interfaces/servers/command.h"
#include "plugin_support/wire/cmd.h"

#include <memory>

namespace corvale {

using plugin_support::cmd;

// The types that IBackAgent::CreateCommandSender knows.
enum class sender_kind : std::int32_t {
    whole_packets = 0, // ICommand
    tracker = 2,       // ISTrackerCommand
    seed = 4,          // IPSeedCommand, over TCP
    seed_datagrams = 5,
};

class caller_command {
public:
    virtual ~caller_command() = default;

    // Returns nothing, with the result of QueryInterface, if the object is no command of this kind.
    static std::unique_ptr<caller_command> wrap(sender_kind kind, IUnknown* command, HRESULT& result);

    virtual const cmd& packet() const = 0;
    ICommand* get() const { return command_.get(); }

protected:
    explicit caller_command(com_ptr<ICommand> command) : command_(std::move(command)) {}

    std::size_t length() const;
    // Each throws with the text if the command fails to do it. `spare` is the room beyond twice its length.
    std::string encode(std::size_t spare, const std::string& failure) const;
    void decode(std::string_view bytes, const std::string& failure);
    // Returns null if the command has no response.
    com_ptr<ICommand> make_response() const;

private:
    const com_ptr<ICommand> command_;
};

} // namespace corvale
