#include "download/tracker_agent/senders/caller_command.h"

#include "download/tracker_agent/commands/pseed_command.h"
#include "download/tracker_agent/commands/stracker_command.h"
#include "plugin_support/base/exceptions.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/setting.h"

namespace corvale {
namespace {

using plugin_support::io_exception;

// What a transport's buffer has beyond twice a command's length, for any form of it.
constexpr std::size_t spare_length = 42;

template <class Interface>
std::uint32_t version_of(Interface& command) {
    std::uint32_t version = packet::protocol_version;
    command.GetProtocolVersion(&version);
    return version;
}

template <class Interface>
std::string name_of(Interface& command) {
    std::string name;
    plugin_support::CStringSetter setter(&name);
    command.GetName(&setter);
    return name;
}

template <class Interface, class Code>
std::string with_code(const char* kind, Interface& command, Code code, const char* text) {
    command.GetCommandCode(&code);
    return std::string(kind) + '[' + std::to_string(code) + "] " + text;
}

class CCommandEx final : public caller_command, public cmd {
public:
    explicit CCommandEx(com_ptr<ICommand> command) : caller_command(std::move(command)) {}

    const cmd& packet() const override { return *this; }
    std::size_t encoded_length() const override { return length(); }
    std::size_t encode(void* buffer, std::size_t capacity) const override {
        return store(caller_command::encode(spare_length, "CCommandEx encode error! "), buffer, capacity);
    }
    void decode(const void* buffer, std::size_t length) override {
        caller_command::decode({static_cast<const char*>(buffer), length}, "CCommandEx decode error! ");
    }
    std::unique_ptr<cmd> create_response() const override {
        com_ptr<ICommand> response = make_response();
        return response ? std::make_unique<CCommandEx>(std::move(response)) : nullptr;
    }
    bool wrap_with_http() const override {
        const com_ptr<ICommandHttpOption> option = com_ptr<ICommand>(get()).as<ICommandHttpOption>();
        return option ? option->IsBare() == 0 : plugin_support::module_setting.get_wrap_with_http();
    }
};

class CSTrackerCommand final : public caller_command, public stracker_command {
public:
    explicit CSTrackerCommand(com_ptr<ISTrackerCommand> command)
        : caller_command(command), stracker_command(0, version_of(*command)), tracker_(std::move(command)) {}

    const cmd& packet() const override { return *this; }
    std::string name() const override { return name_of(*tracker_); }
    std::unique_ptr<cmd> create_response() const override {
        const com_ptr<ICommand> response = make_response();
        com_ptr<ISTrackerCommand> typed = response ? response.as<ISTrackerCommand>() : nullptr;
        return typed ? std::make_unique<CSTrackerCommand>(std::move(typed)) : nullptr;
    }

private:
    std::size_t params_length() const override { return length(); }
    std::string encode_params() const override {
        return caller_command::encode(
            spare_length + header_length,
            with_code("CSTrackerCommand", *tracker_, std::uint16_t{}, "encode error!"));
    }
    void decode_params(std::string_view params) override {
        caller_command::decode(params,
                               with_code("CShubCommand", *tracker_, std::uint16_t{}, "decode error!"));
    }

    const com_ptr<ISTrackerCommand> tracker_;
};

class CPSeedCommand final : public caller_command, public pseed_command {
public:
    CPSeedCommand(com_ptr<IPSeedCommand> command, form form)
        : caller_command(command), pseed_command(code_of(*command), form, version_of(*command)), form_(form),
          seed_(std::move(command)) {}

    const cmd& packet() const override { return *this; }
    std::string name() const override { return name_of(*seed_); }
    std::unique_ptr<cmd> create_response() const override {
        const com_ptr<ICommand> response = make_response();
        com_ptr<IPSeedCommand> typed = response ? response.as<IPSeedCommand>() : nullptr;
        return typed ? std::make_unique<CPSeedCommand>(std::move(typed), form_) : nullptr;
    }

private:
    static std::uint8_t code_of(IPSeedCommand& command) {
        std::uint8_t code = 0;
        command.GetCommandCode(&code);
        return code;
    }

    bool need_cipher() const override { return seed_->IsPlain() == 0; }
    std::size_t params_length() const override { return length(); }
    std::string encode_params() const override {
        return caller_command::encode(spare_length,
                                      with_code("CPSeedCommand", *seed_, std::uint8_t{}, "encode error!"));
    }
    void decode_params(std::string_view params) override {
        caller_command::decode(params, with_code("CPSeedCommand", *seed_, std::uint8_t{}, "decode error!"));
    }

    const form form_;
    const com_ptr<IPSeedCommand> seed_;
};

template <class Interface>
auto query(IUnknown& command, HRESULT& result) {
    com_ptr<Interface> typed;
    result = command.QueryInterface(Interface::iid, typed.out_void());
    return typed;
}

} // namespace

std::unique_ptr<caller_command> caller_command::wrap(sender_kind kind, IUnknown* command, HRESULT& result) {
    switch (kind) {
    case sender_kind::whole_packets:
        if (auto typed = query<ICommand>(*command, result))
            return std::make_unique<CCommandEx>(std::move(typed));
        break;
    case sender_kind::tracker:
        if (auto typed = query<ISTrackerCommand>(*command, result))
            return std::make_unique<CSTrackerCommand>(std::move(typed));
        break;
    case sender_kind::seed:
    case sender_kind::seed_datagrams:
        if (auto typed = query<IPSeedCommand>(*command, result))
            return std::make_unique<CPSeedCommand>(std::move(typed), kind == sender_kind::seed
                                                                         ? pseed_command::form::stream
                                                                         : pseed_command::form::datagram);
        break;
    }
    return nullptr;
}

std::size_t caller_command::length() const {
    std::uint32_t length = 0;
    command_->GetLength(&length);
    return length;
}

std::string caller_command::encode(std::size_t spare, const std::string& failure) const {
    std::string bytes(2 * length() + spare, '\0');
    auto encoded = static_cast<std::uint32_t>(bytes.size());
    if (failed(command_->Encode(bytes.data(), &encoded)) || encoded > bytes.size())
        throw io_exception(failure);
    bytes.resize(encoded);
    return bytes;
}

void caller_command::decode(std::string_view bytes, const std::string& failure) {
    if (failed(command_->Decode(bytes.data(), static_cast<std::uint32_t>(bytes.size()))))
        throw io_exception(failure);
}

com_ptr<ICommand> caller_command::make_response() const {
    com_ptr<ICommand> response;
    return succeeded(command_->CreateResponse(response.out())) ? response : nullptr;
}

} // namespace corvale
