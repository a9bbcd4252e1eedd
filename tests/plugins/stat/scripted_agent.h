#pragma once

#include "interfaces/servers/command_sender.h"
#include "plugins/stat/stat_command.h"
#include "support/listing_agent.h"

#include <gmock/gmock.h>
#include <vector>

namespace zu_stat {

// A tracker agent with one command sender, which keeps the commands until the test ends them. Used on the
// frame thread, and before and after the frame runs.
class scripted_agent final : public listing_agent {
public:
    class sender final : public platform::com_object<ICommandSender> {
    public:
        bool is_open = false;
        bool refuses = false;
        std::vector<com_ptr<ICommand>> commands;

        HRESULT Open() override { return is_open = true, S_OK; }
        HRESULT Close() override {
            is_open = false;
            commands.clear();
            return S_OK;
        }
        HRESULT Send(IUnknown* command, bool at_front) override {
            EXPECT_TRUE(is_open && !at_front);
            if (refuses) return E_UNEXPECTED;
            commands.push_back(com_ptr(command).as<ICommand>());
            return S_OK;
        }
        HRESULT Cancel(IUnknown*) override { return E_NOTIMPL; }
    };

    const com_ptr<sender> sent = platform::make_object<sender>();
    std::vector<std::string> servers; // for which a sender was created

    // Returns the first command as it travels.
    std::string first_packet() const {
        std::uint32_t length = 0;
        sent->commands.at(0)->GetLength(&length);
        std::string bytes(2 * length + 42, '\0');
        length = static_cast<std::uint32_t>(bytes.size());
        EXPECT_EQ(sent->commands.at(0)->Encode(bytes.data(), &length), S_OK);
        return bytes.substr(0, length);
    }

    // Ends the first command, as the agent does: with this reply, or with a failure if it cannot be decoded.
    void answer(const std::string& packet) {
        const com_ptr<ICommand> command = take_first();
        com_ptr<ICommand> response;
        ASSERT_EQ(command->CreateResponse(response.out()), S_OK);
        const bool decoded =
            succeeded(response->Decode(packet.data(), static_cast<std::uint32_t>(packet.size())));
        end(*command, decoded ? response.get() : nullptr);
    }
    void answer_record(const std::string& bencode, std::uint16_t code = stat_command::report_statistic_resp) {
        answer(reply(bencode, code));
    }
    void fail() { end(*take_first(), nullptr); }

    static std::string reply(const std::string& bencode, std::uint16_t code) {
        const std::string length{static_cast<char>(bencode.size()), 0, 0, 0};
        return stat_command{.sequence = 5, .code = code, .fields = length + bencode}.encode();
    }

private:
    com_ptr<ICommand> take_first() {
        const com_ptr<ICommand> command = sent->commands.at(0);
        sent->commands.erase(sent->commands.begin());
        return command;
    }
    static void end(ICommand& command, ICommand* response) {
        com_ptr<ICommandEvents> events;
        ASSERT_EQ(command.GetEvents(events.out()), S_OK);
        events->OnResponse(response ? 0 : -1, &command, response);
    }

    HRESULT CreateCommandSender(std::int32_t kind, std::uint32_t host_length, const char* host,
                                std::uint32_t port, ICommandSender** created) override {
        EXPECT_EQ(kind, whole_packets);
        servers.push_back(std::string(host, host_length) + ':' + std::to_string(port));
        return sent->QueryInterface(ICommandSender::iid, reinterpret_cast<void**>(created));
    }
};

} // namespace zu_stat
