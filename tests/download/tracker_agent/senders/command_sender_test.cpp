#include "download/tracker_agent/test_command.h"
#include "peers/service_peers.h"
#include "support/fast_clock.h"

#include <gmock/gmock.h>
#include <random>

namespace corvale {
namespace {

using platform::make_object;
using testing::ElementsAre;

// Returns what the action returns for a command that a sender of this kind takes.
template <class Action>
auto with_command(sender_kind kind, const std::string& text, Action action) {
    if (kind == sender_kind::whole_packets) return action(make_object<whole_packet_command>(text));
    if (kind == sender_kind::tracker) return action(make_object<tracker_command>(text));
    const auto command = make_object<seed_command>(text);
    command->is_plain = kind == sender_kind::seed_datagrams;
    return action(command);
}

outcome send_text(sender_rig& rig, const com_ptr<ICommandSender>& sender, sender_kind kind,
                  const std::string& text) {
    return with_command(kind, text, [&](const auto& command) { return rig.send(sender, command); });
}

std::string server_of(sender_kind kind) {
    if (kind == sender_kind::seed) return "seed";
    return kind == sender_kind::seed_datagrams ? "seed_udp" : "tracker";
}

constexpr sender_kind all_kinds[] = {sender_kind::whole_packets, sender_kind::tracker, sender_kind::seed,
                                     sender_kind::seed_datagrams};

TEST(command_sender, carries_every_kind_of_command_in_every_form) {
    for (const char* constant : {"0", "3405691582"}) {
        service_peers peers(std::string("--constant ") + constant);
        for (const char* wrap : {"0", "1"}) {
            for (const char* compress : {"0", "1"}) {
                sender_rig rig({{"system/cipher_constant", constant},
                                {"system/wrap_with_http", wrap},
                                {"stracker_command/encode_need_compress", compress}});
                for (const sender_kind kind : all_kinds) {
                    const auto sender = rig.open(kind, peers.port(server_of(kind)));
                    for (const std::string& text :
                         {std::string(), std::string("ten bytes!"), std::string(900, 'x')}) {
                        const outcome end = send_text(rig, sender, kind, text);
                        EXPECT_EQ(end.result, 0) << static_cast<int>(kind);
                        EXPECT_EQ(end.response, text);
                    }
                }
            }
        }
    }
}

TEST(command_sender, fails_with_a_server_that_has_another_constant) {
    service_peers peers;
    for (const sender_kind kind : {sender_kind::whole_packets, sender_kind::tracker, sender_kind::seed}) {
        peers.set({{"server", server_of(kind)}, {"constant", 1}});
        sender_rig rig;
        EXPECT_EQ(send_text(rig, rig.open(kind, peers.port(server_of(kind))), kind, "text").result, -1);
    }
}

TEST(command_sender, fails_a_command_whose_answer_is_wrong_and_sends_the_next) {
    const nlohmann::json faults[] = {
        {{"cut", 5}},
        {{"cut", 100}},
        {{"length_off_by", -1}},
        {{"length_off_by", 1 << 28}},
        {{"status", 404}},
        {{"plain", "00"}},
        {{"cut", 0}},
    };
    service_peers peers;
    sender_rig rig;
    const auto sender = rig.open(sender_kind::tracker, peers.port("tracker"));
    for (nlohmann::json fault : faults) {
        fault["server"] = "tracker";
        fault["times"] = 1;
        peers.set(fault);
        EXPECT_EQ(send_text(rig, sender, sender_kind::tracker, "text").result, -1) << fault;
        EXPECT_EQ(send_text(rig, sender, sender_kind::tracker, "text").response, "text") << fault;
    }
}

TEST(command_sender, assembles_an_answer_that_is_split_anywhere) {
    service_peers peers;
    for (const char* wrap : {"0", "1"}) {
        sender_rig rig(setting_values{{"system/wrap_with_http", wrap}});
        const auto sender = rig.open(sender_kind::tracker, peers.port("tracker"));
        for (int position = 1; position < 60; ++position) {
            peers.set({{"server", "tracker"}, {"split", {position, 2 * position}}, {"times", 1}});
            EXPECT_EQ(send_text(rig, sender, sender_kind::tracker, "text").response, "text") << position;
        }
    }
}

TEST(command_sender, sends_in_order_and_each_command_once) {
    service_peers peers;
    sender_rig rig;
    const auto sender = rig.open(sender_kind::tracker, peers.port("tracker"));
    std::vector<std::string> ended;
    std::promise<void> done;
    std::vector<com_ptr<tracker_command>> commands;
    for (const char* text : {"first", "second", "cancelled", "urgent"}) {
        commands.push_back(make_object<tracker_command>(text));
        commands.back()->on_end = [&, text](const outcome&) {
            ended.push_back(text);
            if (ended.size() == 3) done.set_value();
        };
    }
    rig.run([&] {
        for (std::size_t i = 0; i < 3; ++i) {
            EXPECT_EQ(sender->Send(commands[i].get(), false), S_OK);
            EXPECT_EQ(sender->Send(commands[i].get(), false), E_UNEXPECTED);
        }
        EXPECT_EQ(sender->Send(commands[3].get(), true), S_OK);
        EXPECT_EQ(sender->Cancel(commands[2].get()), S_OK);
        EXPECT_EQ(sender->Cancel(commands[2].get()), E_UNEXPECTED);
        EXPECT_EQ(sender->Send(make_object<seed_command>("").get(), false), E_NOINTERFACE);
    });
    done.get_future().wait();
    EXPECT_THAT(ended, ElementsAre("first", "urgent", "second"));
}

TEST(command_sender, drops_commands_without_a_word_when_it_is_closed) {
    service_peers peers;
    peers.set({{"server", "tracker"}, {"silent", true}, {"times", 1}});
    sender_rig rig;
    const auto sender = rig.open(sender_kind::tracker, peers.port("tracker"));
    const auto dropped = make_object<tracker_command>("dropped");
    const auto waiting = make_object<tracker_command>("waiting");
    for (const auto& command : {dropped, waiting})
        command->on_end = [](const outcome&) { ADD_FAILURE() << "a dropped command has ended"; };
    rig.run([&] {
        sender->Send(dropped.get(), false);
        sender->Send(waiting.get(), false);
    });
    peers.wait_for_request("tracker");
    rig.run([&] {
        EXPECT_EQ(sender->Open(), E_UNEXPECTED);
        EXPECT_EQ(sender->Close(), S_OK);
        EXPECT_EQ(sender->Close(), E_UNEXPECTED);
        EXPECT_EQ(sender->Send(dropped.get(), false), E_UNEXPECTED);
        EXPECT_EQ(sender->Open(), S_OK);
    });
    EXPECT_EQ(send_text(rig, sender, sender_kind::tracker, "next").response, "next");
}

// A cancelled command leaves the next one to the message loop.
TEST(command_sender, goes_on_after_the_command_under_way_was_cancelled) {
    service_peers peers;
    for (const sender_kind kind : {sender_kind::tracker, sender_kind::seed_datagrams}) {
        peers.set({{"server", server_of(kind)}, {"silent", true}, {"times", 1}});
        sender_rig rig;
        const auto sender = rig.open(kind, peers.port(server_of(kind)));
        const auto cancelled = with_command(
            kind, "cancelled", [](const auto& command) { return com_ptr<IUnknown>(command.get()); });
        rig.run([&] { sender->Send(cancelled.get(), false); });
        peers.wait_for_request(server_of(kind));
        rig.run([&] { EXPECT_EQ(sender->Cancel(cancelled.get()), S_OK); });
        EXPECT_EQ(send_text(rig, sender, kind, "next").response, "next");
    }
}

// Otherwise the stack would grow with the queue.
TEST(command_sender, never_ends_a_command_inside_the_end_of_another) {
    sender_rig rig;
    const auto sender = rig.open(sender_kind::tracker, 1);
    const auto command = make_object<tracker_command>("");
    command->can_encode = false; // so that it fails inside the call that sends it
    int ended = 0;
    bool is_ending = false;
    command->on_end = [&](const outcome& end) {
        EXPECT_EQ(end.result, -1);
        EXPECT_FALSE(std::exchange(is_ending, true));
        if (++ended < 100) sender->Send(command.get(), false);
        is_ending = false;
    };
    rig.run([&] { sender->Send(command.get(), false); });
    EXPECT_EQ(ended, 100);
}

// Sends, cancels, closes and replaces its sender at random, in every event. Each command must end once,
// unless it was dropped.
class erratic_caller {
public:
    erratic_caller(sender_kind kind, std::uint16_t port, std::uint32_t seed)
        : kind_(kind), port_(port), random_(seed) {}

    // Returns when no command is left.
    void run(sender_rig& rig) {
        rig.run([this] {
            open_sender();
            act();
        });
        is_done_.get_future().wait();
        rig.run([this] { sender_ = nullptr; });
    }

private:
    void open_sender() {
        sender_ = make_object<CCommandSender>(kind_, server_address{"127.0.0.1", port_});
        sender_->Open();
    }
    void drop_all() {
        waiting_.clear();
        sender_->Close();
    }
    void cancel_one() {
        if (waiting_.empty()) return;
        const com_ptr<IUnknown> cancelled = waiting_[random_() % waiting_.size()];
        std::erase(waiting_, cancelled);
        EXPECT_EQ(sender_->Cancel(cancelled.get()), S_OK);
    }
    void send() {
        --left_;
        with_command(kind_, "text", [this](const auto& command) {
            command->has_response = random_() % 4 != 0;
            command->can_encode = random_() % 3 != 0; // otherwise it fails at once
            command->on_end = [this, ended = command.get()](const outcome&) {
                EXPECT_EQ(std::erase(waiting_, com_ptr<IUnknown>(ended)), 1);
                act();
            };
            waiting_.push_back(com_ptr<IUnknown>(command.get()));
            EXPECT_EQ(sender_->Send(command.get(), random_() % 2 != 0), S_OK);
        });
    }
    void act() {
        for (auto count = random_() % 3; count > 0 && left_ > 0; --count) send();
        switch (random_() % 12) {
        case 0: drop_all(), sender_->Open(); break;
        case 1: drop_all(), open_sender(); break;
        case 2:
        case 3:
        case 4: cancel_one(); break;
        }
        while (waiting_.empty() && left_ > 0) send();
        if (waiting_.empty() && std::exchange(left_, -1) == 0) is_done_.set_value();
    }

    const sender_kind kind_;
    const std::uint16_t port_;
    std::mt19937 random_;
    com_ptr<ICommandSender> sender_;
    std::vector<com_ptr<IUnknown>> waiting_; // or under way
    int left_ = 200;                         // to send
    std::promise<void> is_done_;
};

TEST(command_sender, survives_whatever_its_callers_do_in_their_events) {
    const service_peers peers;
    for (const sender_kind kind : all_kinds)
        for (const std::uint32_t seed : {1, 2, 3}) {
            SCOPED_TRACE(seed);
            sender_rig rig;
            erratic_caller(kind, peers.port(server_of(kind)), seed).run(rig);
        }
}

TEST(command_sender, fails_when_the_server_stays_silent) {
    const fast_clock fast(100);
    service_peers peers;
    peers.set({{"server", "tracker"}, {"silent", true}});
    sender_rig rig;
    const auto sender = rig.open(sender_kind::tracker, peers.port("tracker"));
    EXPECT_EQ(send_text(rig, sender, sender_kind::tracker, "text").result, -1);
}

TEST(command_sender, ends_a_command_without_a_response_when_it_is_sent) {
    service_peers peers;
    for (const sender_kind kind : {sender_kind::seed, sender_kind::seed_datagrams}) {
        sender_rig rig;
        const auto sender = rig.open(kind, peers.port(server_of(kind)));
        const auto command = make_object<seed_command>("text");
        command->is_plain = kind == sender_kind::seed_datagrams;
        command->has_response = false;
        const outcome end = rig.send(sender, command);
        EXPECT_EQ(end.result, 0);
        EXPECT_FALSE(end.has_response);
        EXPECT_FALSE(peers.wait_for_request(server_of(kind)).contains("refused"));
        EXPECT_EQ(send_text(rig, sender, kind, "next").response, "next"); // the peer has answered both
    }
}

TEST(datagram_sender, sends_three_times_and_listens_to_its_server_alone) {
    const fast_clock fast(20);
    service_peers peers;
    sender_rig rig;
    const auto sender = rig.open(sender_kind::seed_datagrams, peers.port("seed_udp"));
    peers.set({{"server", "seed_udp"}, {"silent", true}, {"times", 2}});
    EXPECT_EQ(send_text(rig, sender, sender_kind::seed_datagrams, "third try").response, "third try");
    peers.wait_for_request("seed_udp", 3);

    peers.set({{"server", "seed_udp"}, {"other_port", true}});
    EXPECT_EQ(send_text(rig, sender, sender_kind::seed_datagrams, "stranger").result, -1);
    peers.set({{"server", "seed_udp"}, {"sequence", 7}, {"times", 1}});
    EXPECT_EQ(send_text(rig, sender, sender_kind::seed_datagrams, "wrong number").result, -1);
    peers.set({{"server", "seed_udp"}});
    EXPECT_EQ(send_text(rig, sender, sender_kind::seed_datagrams, "next").response, "next");
}

TEST(datagram_sender, looks_up_its_server_unless_there_is_none) {
    const service_peers peers;
    sender_rig rig;
    constexpr sender_kind kind = sender_kind::seed_datagrams;
    const auto named = rig.open(kind, peers.port("seed_udp"), "localhost");
    for (const char* const text : {"first", "second"})
        EXPECT_EQ(send_text(rig, named, kind, text).response, text);
    const auto none = rig.open(kind, peers.port("seed_udp"), "stat.norvek.example");
    EXPECT_EQ(send_text(rig, none, kind, "text").result, -1);
}

TEST(datagram_sender, refuses_what_a_datagram_cannot_carry) {
    service_peers peers;
    sender_rig rig;
    const auto sender = rig.open(sender_kind::seed_datagrams, peers.port("seed_udp"));
    EXPECT_EQ(send_text(rig, sender, sender_kind::seed_datagrams, std::string(1011, 'x')).result, 0);
    EXPECT_EQ(send_text(rig, sender, sender_kind::seed_datagrams, std::string(1012, 'x')).result, -1);
    EXPECT_EQ(rig.send(sender, make_object<seed_command>("encrypted")).result, -1);
}

} // namespace
} // namespace corvale
