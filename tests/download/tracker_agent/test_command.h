// Commands of every kind for the senders, and a frame to send them on.
#pragma once

#include "download/tracker_agent/senders/command_sender.h"
#include "framework/loaded_frame.h"
#include "plugin_support/com/module_frame.h"
#include "plugin_support/com/string_setter.h"
#include "plugin_support/host_access/setting.h"
#include "plugin_support/wire/packet.h"

#include <future>

namespace corvale {

using plugin_support::packet;

// What became of a command.
struct outcome {
    std::int32_t result = 0;
    std::string response; // its parameters
    bool has_response = false;
};

// A command that carries a text as its parameters.
template <class Interface>
class test_command : public platform::com_object<Interface> {
public:
    explicit test_command(std::string text) : text_(std::move(text)) {}

    // When false, CreateResponse returns E_NOTIMPL and creates nothing.
    bool has_response = true;
    bool is_plain = false; // for seed commands
    // When false, Encode fails even if the buffer is large enough, while GetLength still succeeds.
    bool can_encode = true;
    // Does nothing by default, because end_sink calls it without a check and an empty
    // std::function would throw.
    std::function<void(outcome)> on_end = [](const outcome&) {};

    const std::string& text() const { return text_; }

    // Computed from the text without encoding it. For "text" a whole packet takes
    // packet::head_length + 7 + 4 bytes, and the other kinds take 4.
    HRESULT GetLength(std::uint32_t* length) override {
        *length = static_cast<std::uint32_t>(head_length + text_.size());
        return S_OK;
    }
    // On entry *length is the room in the buffer, on success the number of bytes written. On
    // failure neither the buffer nor *length is touched.
    HRESULT Encode(void* buffer, std::uint32_t* length) override {
        const std::string bytes = encoded();
        if (!can_encode || bytes.size() > *length) return E_FAIL;
        *length = static_cast<std::uint32_t>(bytes.copy(static_cast<char*>(buffer), bytes.size()));
        return S_OK;
    }
    // Replaces the text with what was received. A whole packet is split and decrypted first, and
    // its seven own bytes are dropped unread, so its rest must hold at least these. If decryption
    // fails, text_ keeps the raw bytes.
    HRESULT Decode(const void* data, std::uint32_t length) override {
        text_.assign(static_cast<const char*>(data), length);
        if constexpr (is_whole_packet) {
            packet received = packet::split(text_);
            if (!received.decrypt()) return E_FAIL;
            text_ = received.rest.substr(own_fields.size());
        }
        return S_OK;
    }
    HRESULT ToString(IStringSetter* text) override { return plugin_support::return_string(text_, text); }
    // The response has the same concrete class as the command, so a reply is decoded by the same
    // rules as the request was encoded. It takes over is_plain, and detach leaves the one
    // reference to the caller.
    HRESULT CreateResponse(ICommand** response) override {
        if (!has_response) return E_NOTIMPL;
        com_ptr<test_command> made = make_empty();
        made->is_plain = is_plain;
        *response = made.detach();
        return S_OK;
    }
    // Each call makes a new sink, which refers back to this command and reports to the on_end that
    // is set when the response arrives.
    HRESULT GetEvents(ICommandEvents** events) override {
        *events = com_ptr<ICommandEvents>(platform::make_object<end_sink>(*this)).detach();
        return S_OK;
    }

protected:
    // This class is abstract, so only the final classes can create the object that CreateResponse
    // hands out.
    virtual com_ptr<test_command> make_empty() const = 0;

    static constexpr bool is_whole_packet = std::is_same_v<Interface, ICommand>;

private:
    // The length is given because the bytes contain zeros; without it the view would end after the
    // first byte.
    static constexpr std::string_view own_fields{"\x05\0\0\0\0\0\0", 7}; // those of a tracker command
    // Zero for the other interfaces, since their Encode writes the bare text.
    static constexpr std::size_t head_length = is_whole_packet ? packet::head_length + own_fields.size() : 0;

    struct end_sink : platform::com_object<ICommandEvents> {
        explicit end_sink(test_command& command) : command(&command) {}
        // Turns the callback into one outcome. Without a response the text stays empty and
        // has_response is false, which tells this case from a response whose text is empty.
        HRESULT OnResponse(std::int32_t result, ICommand*, ICommand* response) override {
            std::string text;
            plugin_support::CStringSetter setter(&text);
            if (response) response->ToString(&setter);
            command->on_end({result, text, response != nullptr});
            return S_OK;
        }
        // A counted reference, so the command and its on_end live at least as long as the sink.
        com_ptr<test_command> command;
    };

    // Builds a new packet at each call and encrypts that one, so text_ stays readable and the
    // command can be encoded again.
    std::string encoded() const {
        if constexpr (is_whole_packet) {
            packet sent{.sequence = 1, .rest = std::string(own_fields) + text_};
            sent.encrypt();
            return sent.join();
        }
        return text_;
    }

    std::string text_;
};

class whole_packet_command final : public test_command<ICommand> {
    using test_command::test_command;
    com_ptr<test_command> make_empty() const override {
        return platform::make_object<whole_packet_command>("");
    }
};

class tracker_command final : public test_command<ISTrackerCommand> {
public:
    using test_command::test_command;
    HRESULT GetProtocolVersion(std::uint32_t* version) override { return *version = 101, S_OK; }
    HRESULT GetCommandCode(std::uint16_t* code) override { return *code = 5, S_OK; }
    HRESULT GetName(IStringSetter* name) override { return plugin_support::return_string("tracker", name); }

private:
    com_ptr<test_command> make_empty() const override { return platform::make_object<tracker_command>(""); }
};

class seed_command final : public test_command<IPSeedCommand> {
public:
    using test_command::test_command;
    HRESULT GetProtocolVersion(std::uint32_t* version) override { return *version = 101, S_OK; }
    HRESULT GetCommandCode(std::uint8_t* code) override { return *code = 5, S_OK; }
    HRESULT GetName(IStringSetter* name) override { return plugin_support::return_string("seed", name); }
    // The answer is the return value itself, 1 for plain and 0 otherwise, with no out-parameter as
    // in the getters above.
    HRESULT IsPlain() override { return is_plain; }

private:
    com_ptr<test_command> make_empty() const override { return platform::make_object<seed_command>(""); }
};

// A frame with the library's settings on it, and the thread-safe side of senders.
class sender_rig {
public:
    // The frame pointer is set before the setting is created, and the destructor takes both back
    // in the opposite order.
    explicit sender_rig(const setting_values& settings = {}) {
        plugin_support::module_frame = frame_.frame;
        plugin_support::create_setting(make_settings(settings).get());
    }
    // The senders are released on the frame thread while the frame pointer and the setting still
    // exist. Being declared first, frame_ is destroyed last, after this body has cleared the
    // globals.
    ~sender_rig() {
        frame_.run([&] { senders_.clear(); });
        plugin_support::destroy_setting();
        plugin_support::module_frame = nullptr;
        module_proxy.set({});
    }

    void run(const std::function<void()>& action) { frame_.run(action); }

    // Returns an open sender, which the rig closes at its end.
    com_ptr<ICommandSender> open(sender_kind kind, std::uint16_t port,
                                 const std::string& host = "127.0.0.1") {
        // Created and opened on the frame thread. The caller's pointer and the one in senders_
        // share the object.
        com_ptr<ICommandSender> sender;
        run([&] {
            sender = platform::make_object<CCommandSender>(kind, server_address{host, port});
            sender->Open();
            senders_.push_back(sender);
        });
        return sender;
    }

    // Sends the command and waits for its end.
    template <class Command>
    outcome send(const com_ptr<ICommandSender>& sender, const com_ptr<Command>& command) {
        // on_end refers to this local promise, so it must not be called after this function has
        // returned.
        std::promise<outcome> end;
        command->on_end = [&](const outcome& result) { end.set_value(result); };
        run([&] { EXPECT_EQ(sender->Send(command.get(), false), S_OK); });
        // Blocks the calling thread until the sink has reported, so this function belongs on the
        // test's thread and not inside run.
        const outcome result = end.get_future().get();
        // Drops the reference to the promise before the promise goes. This happens on the frame
        // thread, so that it does not meet a callback there.
        run([&] { command->on_end = [](const outcome&) {}; });
        return result;
    }

private:
    framework::loaded_frame frame_;
    std::vector<com_ptr<ICommandSender>> senders_;
};

} // namespace corvale
