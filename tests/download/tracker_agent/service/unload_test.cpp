// The host ends while commands of every kind are under way and others wait behind them.
#include "download/tracker_agent/service/agent_host.h"
#include "download/tracker_agent/test_command.h"
#include "interfaces/host/zu_data.h"
#include "interfaces/servers/back_agent.h"
#include "interfaces/servers/update_ctrl.h"
#include "interfaces/servers/zu_statistics.h"
#include "peers/service_peers.h"
#include "support/known_peer.h"

namespace corvale {
namespace {

using platform::make_object;

constexpr const char* built_in_table = "";
constexpr const char* all_servers[] = {"statistics", "config", "update", "tracker", "seed", "seed_udp"};

// Sends commands, the first of which is under way when this returns. None may end.
template <class Command>
com_ptr<ICommandSender> send_some(IBackAgent& agent, sender_kind kind, std::uint16_t port) {
    com_ptr<ICommandSender> sender;
    EXPECT_EQ(agent.CreateCommandSender(kind, 9, "127.0.0.1", port, sender.out()), S_OK);
    EXPECT_EQ(sender->Open(), S_OK);
    for (int i = 0; i < 3; ++i) {
        const auto command = make_object<Command>("text");
        // The comparison binds tighter than the assignment, so this is true for the datagram
        // sender and false for the other kinds.
        command->is_plain = kind == sender_kind::seed_datagrams;
        // Set before Send, so that an end that came at once would be caught as well.
        command->on_end = [](const outcome&) { ADD_FAILURE() << "a dropped command has ended"; };
        EXPECT_EQ(sender->Send(command.get(), false), S_OK);
    }
    return sender;
}

void report(const agent_host& host) {
    com_ptr<IZuData> record;
    host->CreateObject(CLSID_ZuData, IZuData::iid, record.out_void());
    EXPECT_EQ(host.service<IZuStatistics>()->ReportData(6, "module", record.get()), S_OK);
}

TEST(tracker_agent, unloads_without_waiting_for_any_server) {
    service_peers peers;
    // A silent server takes its request and never answers, which keeps the work for it unfinished
    // until the host ends.
    for (const char* server : all_servers) peers.set({{"server", server}, {"silent", true}});
    setting_values settings = peers.client_settings();
    settings["hub/udp_retry_times"] = "1000";     // so that no datagram fails however long this takes
    // Locals are destroyed in reverse order, so the host goes first, while these references still
    // hold their senders.
    std::vector<com_ptr<ICommandSender>> senders; // outlive the host
    const agent_host host(settings, built_in_table);
    host->RegisterObject(peer_info_service::iid, make_object<known_peer>().get());
    const com_ptr<IBackAgent> agent = host.service<IBackAgent>();
    framework::run_on(*host.service<IAsynFrame>(), [&] {
        using enum sender_kind;
        senders = {send_some<whole_packet_command>(*agent, whole_packets, peers.port("tracker")),
                   send_some<tracker_command>(*agent, tracker, peers.port("tracker")),
                   send_some<seed_command>(*agent, seed, peers.port("seed")),
                   send_some<seed_command>(*agent, seed_datagrams, peers.port("seed_udp"))};
    });
    for (int i = 0; i < 3; ++i) report(host);
    host.service<IUpdateCtrl>()->StartUpdate(update_mode::automatic);
    for (const char* server : all_servers) peers.wait_for_request(server);
    // The whole-packet sender and the tracker sender share this port, so the first request could
    // come from either. Waiting for the second one makes sure that both have a command under way
    // when the scope ends and the host is destroyed.
    peers.wait_for_request("tracker", 2);
}

} // namespace
} // namespace corvale
